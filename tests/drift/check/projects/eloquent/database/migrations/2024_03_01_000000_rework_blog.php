<?php

use Illuminate\Database\Migrations\Migration;
use Illuminate\Database\Schema\Blueprint;
use Illuminate\Support\Facades\DB;
use Illuminate\Support\Facades\Schema;

return new class extends Migration
{
    public function down(): void
    {
        Schema::table('members', function (Blueprint $table) {
            $table->dropColumn('phone');
        });
    }

    public function up(): void
    {
        Schema::table('members', function (Blueprint $table) {
            $table->string('phone')->nullable()->after('email');
        });
        Schema::table('members', fn (Blueprint $table) => $table->renameColumn('nick', 'handle'));
        Schema::table('members', fn (Blueprint $table) => $table->dropColumn(['fax', 'remember_token']));
        Schema::table('members', fn (Blueprint $table) => $table->dropSoftDeletes());
        Schema::table('members', fn (Blueprint $table) => $table->string('motto', 80)->change());
        Schema::table('counters', fn (Blueprint $table) => $table->dropMorphs('target'));
        Schema::table('counters', fn (Blueprint $table) => $table->dropTimestamps());
        Schema::table('posts', function (Blueprint $table) {
            $table->dropIndex(['state']);
            $table->renameIndex('by_title', 'by_title_and_rank');
            $table->foreignId('editor_id')->nullable()->constrained('members');
        });
        if (DB::connection()->getDriverName() === 'sqlite') {
            Schema::table('posts', fn (Blueprint $table) => $table->dropIndex('by_title_and_rank'));
        } else {
            Schema::table('posts', function (Blueprint $table) {
                $table->dropForeign(['person_id']);
                $table->dropColumn('rank');
            });
        }
        if (! Schema::hasTable('people')) {
            Schema::create('people', fn (Blueprint $table) => $table->string('never'));
        }
        Schema::rename('categories', 'topics');
        Schema::drop('drafts');
    }
};
