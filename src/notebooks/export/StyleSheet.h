#pragma once

/// Of the HTML export, and so of the PDF.
inline constexpr const char *notebookStyleSheet = R"(
:root {
  --canvas: #F8F7F4; --cell-bg: #FFFFFF; --cell-border: #E8E5DD; --accent: #2D6A4F; --accent-soft: #2D6A4F1F;
  --text-primary: #1A1A1A; --text-muted: #6B6B6B; --text-dim: #999999; --code-bg: #F4F2EE; --null-color: #999999;
  --error-bg: #FFF3F0; --error-border: #C53030; --error-text: #742A2A; --stale-bg: #FFF8E1; --stale-text: #8B6914;
  --line: 1px solid var(--cell-border); --monospace: 'SF Mono', Menlo, Monaco, monospace;
}
* { box-sizing: border-box; }
body { font: 14px/1.55 -apple-system, BlinkMacSystemFont, 'SF Pro Text', 'Segoe UI', sans-serif; max-width: 1100px;
  margin: 0 auto; padding: 48px; background: var(--canvas); color: var(--text-primary); }
pre, code { font-family: var(--monospace); }
.bn-header { border-bottom: var(--line); padding-bottom: 24px; margin-bottom: 32px; }
.bn-logo { font-weight: 600; font-size: 12px; letter-spacing: 0.6px; color: var(--accent); text-transform: uppercase; }
.bn-title { font-size: 28px; font-weight: 600; margin: 12px 0 16px; line-height: 1.2; }
.bn-meta { display: grid; grid-template-columns: max-content 1fr; gap: 4px 16px; font-size: 12px;
  color: var(--text-muted); margin: 0; }
.bn-meta dt { font-weight: 500; }
.bn-meta dd { margin: 0; }
.bn-cell { background: var(--cell-bg); border: var(--line); border-radius: 10px; margin-bottom: 28px; overflow: hidden;
  break-inside: avoid; }
.bn-cell-gutter { position: absolute; margin: 8px 0 0 -44px; width: 36px; text-align: right;
  font-family: var(--monospace); font-size: 11px; color: var(--text-dim); }
.bn-cell-label { padding: 8px 16px; font-size: 11px; font-weight: 500; letter-spacing: 0.4px; text-transform: uppercase;
  color: var(--text-muted); border-bottom: var(--line); background: #FBFAF7; break-after: avoid; }
.bn-cell-source { font-size: 12px; line-height: 1.6; padding: 14px 16px; margin: 0; background: var(--cell-bg);
  white-space: pre-wrap; overflow-x: auto; }
.bn-cell-result { overflow-x: auto; }
.bn-result-table { width: 100%; border-collapse: collapse; font-family: var(--monospace); font-size: 12px;
  border-top: var(--line); }
.bn-result-table thead { display: table-header-group; }
.bn-result-table th { text-align: left; font-weight: 600; padding: 8px 12px; background: var(--code-bg);
  border-bottom: var(--line); }
.bn-result-table tbody tr:nth-child(even) { background: #FCFBF9; }
.bn-result-table td { padding: 6px 12px; border-bottom: var(--line); vertical-align: top; }
.bn-result-table .bn-cell-num { text-align: right; }
td.bn-cell-null { color: var(--null-color); font-style: italic; }
.bn-cell-truncated { padding: 8px 16px; font-size: 11px; color: var(--text-muted); background: var(--code-bg);
  border-top: var(--line); }
.bn-cell-error { background: var(--error-bg); border-top: 1px solid var(--error-border); color: var(--error-text);
  padding: 10px 16px; font-family: var(--monospace); font-size: 12px; }
.bn-cell-error pre { margin: 4px 0 0; white-space: pre-wrap; }
.bn-cell-stale { background: var(--stale-bg); color: var(--stale-text); padding: 6px 16px; font-size: 11px; }
.bn-cell-footer-meta { padding: 6px 16px; font-size: 11px; color: var(--text-dim); background: #FDFCFA;
  border-top: var(--line); }
.bn-cell--markdown .bn-cell-source { display: none; }
.bn-md-content { padding: 16px 20px; font-size: 14px; line-height: 1.6; }
.bn-md-content h1 { font-size: 22px; font-weight: 600; margin: 16px 0 8px; }
.bn-md-content h2 { font-size: 18px; font-weight: 600; margin: 16px 0 8px; }
.bn-md-content h3 { font-size: 15px; font-weight: 600; margin: 12px 0 6px; }
.bn-md-content p { margin: 8px 0; }
.bn-md-content code { background: var(--code-bg); padding: 1px 4px; border-radius: 3px; font-size: 90%; }
.bn-md-content pre { background: var(--code-bg); padding: 12px 14px; border-radius: 6px; overflow-x: auto;
  break-inside: avoid; }
.bn-md-content pre code { background: transparent; padding: 0; }
.bn-md-content blockquote { border-left: 3px solid var(--accent); background: var(--accent-soft); margin: 12px 0;
  padding: 8px 14px; color: var(--text-primary); }
.bn-md-content a { color: var(--accent); text-decoration: underline; }
.bn-md-content ul, .bn-md-content ol { padding-left: 24px; }
.bn-md-content li > input + p { display: inline; }
.bn-md-content table { border-collapse: collapse; width: 100%; margin: 12px 0; font-size: 13px; }
.bn-md-content th, .bn-md-content td { padding: 6px 10px; border: var(--line); }
.bn-md-content th { background: var(--code-bg); font-weight: 600; }
.bn-md-content th:not([align]) { text-align: left; }
.bn-footer { margin-top: 48px; padding-top: 16px; border-top: var(--line); text-align: center; font-size: 11px;
  color: var(--text-muted); }
.bn-footer a { color: var(--accent); text-decoration: none; }
@media print {
  body { padding: 0; max-width: none; background: none; overflow-wrap: break-word; }
  .bn-cell-gutter { display: none; }
  .bn-cell, .bn-cell-result { overflow: visible; }
  .bn-cell-label { border-radius: 10px 10px 0 0; }
  .bn-cell > :last-child { border-radius: 0 0 10px 10px; }
  .bn-result-table tr { break-inside: avoid; }
  pre { white-space: pre-wrap; overflow-wrap: anywhere; }
}
)";
