<?php

use Illuminate\Database\Migrations\Migration;
use Illuminate\Database\Schema\Blueprint;
use Illuminate\Support\Facades\DB;
use Illuminate\Support\Facades\Schema;

class CreateSamples extends Migration
{
    private const TABLE = 'samples';

    public function up()
    {
        Schema::create(self::TABLE, function (Blueprint $table) {
            $table->uuid('id')->primary();
            $table->tinyInteger('tiny');
            $table->unsignedTinyInteger('tiny_unsigned');
            $table->smallInteger('small')->unsigned()->default(0);
            $table->mediumInteger('medium');
            $table->bigInteger('big')->default(1);
            $table->decimal('price', 10, 4)->default(9.5);
            $table->unsignedDecimal('weight');
            $table->float('ratio');
            $table->double('exact');
            $table->char('code', 2)->default('');
            $table->tinyText('tiny_text');
            $table->mediumText('medium_text');
            $table->longText('long_text')->nullable()->default(null);
            $table->json('settings');
            $table->jsonb('tags');
            $table->binary('picture');
            $table->date('day');
            $table->year('season');
            $table->time('opens');
            $table->timeTz('closes');
            $table->dateTime('seen_at', 3);
            $table->dateTimeTz('heard_at');
            $table->timestamp('made_at')->useCurrent();
            $table->timestampTz('sent_at')->default(DB::raw('CURRENT_TIMESTAMP'));
            $table->ipAddress('address');
            $table->macAddress('device');
            $table->integer('twice')->storedAs('medium * 2');
            $table->nullableUuidMorphs('owner');
            $this->addSubject($table);
        });
        Schema::create('counters', function (Blueprint $table) {
            $table->integer('number', true);
            $table->foreignUuid('sample_id')->constrained();
            $table->foreignId('member_id')->constrained()->nullable()->unique();
            $table->morphs('target');
            $table->nullableTimestamps();
        });
    }

    private function addSubject(Blueprint $sample)
    {
        $sample->morphs('subject');
    }
}
