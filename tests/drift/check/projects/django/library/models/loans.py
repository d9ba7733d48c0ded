from django.contrib.auth import get_user_model
from django.contrib.contenttypes.fields import GenericForeignKey
from django.contrib.contenttypes.models import ContentType
from django.db import models

from . import Book

User = get_user_model()


class Loan(models.Model):
    book = models.ForeignKey(Book, on_delete=models.CASCADE)
    member = models.ForeignKey(User, on_delete=models.CASCADE)
    due = models.DateField()
    renewals = models.PositiveIntegerField(default=0)

    class Meta:
        unique_together = [
            ["book", "member"],
            ("member", "due"),
        ]
        constraints = [
            models.UniqueConstraint(fields=["due", "renewals"], name="loan_later", deferrable=models.Deferrable.DEFERRED),
        ]


class Overdue(models.Model):
    kind = models.ForeignKey(ContentType, on_delete=models.CASCADE)
    group = models.ForeignKey("auth.Group", on_delete=models.CASCADE)
    object_id = models.PositiveBigIntegerField()
    subject = GenericForeignKey("kind", "object_id")
    loan = models.ForeignKey(Loan, models.DO_NOTHING, db_constraint=False)


class Statistic(models.Model):
    total = models.IntegerField()

    class Meta:
        managed = False
