from django.conf import settings
from django.contrib.auth.models import User
from django.contrib.postgres.constraints import ExclusionConstraint
from django.contrib.postgres.fields import ArrayField, DateTimeRangeField
from django.contrib.postgres.indexes import GinIndex
from django.contrib.postgres.search import SearchVectorField
from django.db import models


class Room(models.Model):
    tags = ArrayField(models.CharField(max_length=20, null=True), default=list)
    seats = ArrayField(base_field=ArrayField(models.IntegerField()), null=True)
    words = SearchVectorField(null=True)
    owner = models.ForeignKey(settings.AUTH_USER_MODEL, on_delete=models.CASCADE)
    guests = models.ManyToManyField(User, related_name="+")
    booked = DateTimeRangeField()

    class Meta:
        index_together = "owner", "booked"
        indexes = [GinIndex(fields=["words"], name="room_words")]
        constraints = [
            ExclusionConstraint(name="room_once", expressions=[("booked", "&&")]),
            models.UniqueConstraint(fields=["owner", "tags"], include=["seats"], name="room_tags"),
            models.CheckConstraint(check=models.Q(id__gt=0), name="room_positive"),
        ]
