from django.db import models


class Shelf(models.Model):
	id = models.SmallAutoField(primary_key=True)
	plan = models.URLField()
