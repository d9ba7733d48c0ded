import uuid

from django.db import models

OPTIONAL = {"null": True, "blank": True}


class Printable:
    heading = models.CharField(max_length=10)  # no column: this class is no model


class Stamped(models.Model):
    created = models.DateTimeField(auto_now_add=True, db_index=True)
    changed = models.DateTimeField(auto_now=True)

    class Meta:
        abstract = True


class Public(Stamped):
    id = models.UUIDField(primary_key=True, default=uuid.uuid4)
    slug = models.SlugField()
    replaces = models.ForeignKey("self", models.SET_NULL, **OPTIONAL)

    class Meta:
        abstract = True
        unique_together = ("slug", "created")


class CentsField(models.BigIntegerField):
    pass
