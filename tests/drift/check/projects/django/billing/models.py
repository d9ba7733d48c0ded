from django.db import models

import common.bases
from library.models import Loan


class Invoice(models.Model):
    loan = models.OneToOneField(Loan, on_delete=models.PROTECT)
    amount = common.bases.CentsField()
    note = models.TextField(blank=True)


class Reminder(Invoice):
    invoice = models.OneToOneField(Invoice, models.CASCADE, parent_link=True)
    level = models.SmallIntegerField()
