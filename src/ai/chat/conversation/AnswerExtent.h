#pragma once

/// How much of an answer, or of a piece of it, is there. Half a DELETE may lack its WHERE, so a query that is not whole
/// goes nowhere by itself. What only seems to be whole counts as broken off.
enum class AnswerExtent { whole, growing, brokenOff };
