<?php

use Illuminate\Database\Migrations\Migration;
use Illuminate\Database\Schema\Blueprint;
use Illuminate\Support\Facades\DB;
use Illuminate\Support\Facades\Schema;

return new class extends Migration
{
    public function up(): void
    {
        $columns = ['topics' => 'color', 'people' => 'title'];
        foreach ($columns as $name => $column) {
            Schema::table($name, function (Blueprint $table) use ($column) {
                $table->string($column)->nullable();
            });
        }
        collect(['topics', 'people'])->each(function (string $name) {
            Schema::table($name, fn (Blueprint $table) => $table->date('seen_on')->nullable());
        });
        foreach ($this->flags() as $flag) {
            Schema::table('topics', fn (Blueprint $table) => $table->boolean($flag)->default(false));
        }
        if (env('WITH_SEARCH')) {
            Schema::table('samples', fn (Blueprint $table) => $table->text('search')->nullable());
        }
        Schema::create('invoices', function (Blueprint $table) {
            $table->id();
            $table->money('total');
            $table->string('number');
        });
        DB::statement('CREATE INDEX by_number ON invoices (number)');
    }

    private function flags(): array
    {
        return ['is_pinned', 'is_locked'];
    }

    public function down(): void
    {
        $columns = ['seen_on', 'color', 'title'];
        foreach ($columns as $column) {
            Schema::table('people', fn (Blueprint $table) => $table->dropColumn($column));
        }
    }
};
