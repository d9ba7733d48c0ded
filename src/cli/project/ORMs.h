#pragma once

// Where each ORM keeps its address. A reader gets a project whose `source` and `configPath` are the file that it is
// known by, corrects them, and sets the address or throws CannotTell.

#include "cli/project/Project.h"

std::optional<QString> findPrisma(const ProjectFolder &folder);
std::optional<QString> findTypeORM(const ProjectFolder &folder);
std::optional<QString> findSequelize(const ProjectFolder &folder);

void readPrisma(const ProjectFolder &folder, Project &project);
void readDrizzle(const ProjectFolder &folder, Project &project);
void readEloquent(const ProjectFolder &folder, Project &project);
void readRails(const ProjectFolder &folder, Project &project);
void readDjango(const ProjectFolder &folder, Project &project);
void readTypeORM(const ProjectFolder &folder, Project &project);
void readKnex(const ProjectFolder &folder, Project &project);
void readSequelize(const ProjectFolder &folder, Project &project);
