<?php

use Illuminate\Database\Migrations\Migration;
use Illuminate\Database\Schema\Blueprint;
use Illuminate\Support\Facades\DB;
use Illuminate\Support\Facades\Schema;

return new class extends Migration
{
    public function up(): void
    {
        Schema::create('members', function (Blueprint $table) {
            $table->engine = 'InnoDB';
            $table->charset = 'utf8mb4';
            $table->id();
            $table->string('email', 100)->unique();
            $table->string('nick')->nullable()->index();
            $table->string('home_page')->default('https://example.org/#top'); // it's only a start
            $table->string('motto')->nullable()->default('so; {far}');
            $table->boolean('is_active')->default(true);
            $table->enum('role', ['reader', 'writer'])->default('reader');
            $table->string('fax')->nullable();
            /* $table->string('pager'); */
            $table->rememberToken();
            $table->timestamps();
            $table->softDeletes();
        });
        Schema::create('people', fn (Blueprint $t) => $t->increments('id'));
        Schema::create('categories', static function (Blueprint $blueprint): void {
            $blueprint->id();
            $blueprint->foreignId('parent_id')->nullable()->constrained('categories')->nullOnDelete();
            $blueprint->timestampsTz();
        });
        Schema::create('posts', function (Blueprint $table) {
            $table->id();
            $table->foreignIdFor(\App\Models\Member::class)->constrained();
            $table->foreignId('category_id')
                ->nullable()
                ->constrained()
                ->cascadeOnDelete();
            $table->unsignedInteger('person_id')->nullable(false);
            $table->foreign('person_id')->references('id')->on('people');
            $table->string('title');
            $table->string('slug');
            $table->text('body');
            $table->integer('rank')->default(-1);
            $table->string('state')->default(\App\Models\Member::DRAFT);
            $table->unique(['member_id', 'slug']);
            $table->index(['title', 'rank'], 'by_title');
            $table->index('state');
            if (DB::getDriverName() !== 'sqlite') {
                $table->fullText(['title', 'body']);
            }
        });
        Schema::create('category_member', function (Blueprint $table) {
            $table->foreignId('category_id')->constrained();
            $table->foreignId('member_id')->constrained();
            $table->primary(['category_id', 'member_id']);
        });
        Schema::create('drafts', function (Blueprint $table) {
            $table->id();
        });
    }

    public function down(): void
    {
        Schema::dropIfExists('posts');
        Schema::dropIfExists('members');
    }
};
