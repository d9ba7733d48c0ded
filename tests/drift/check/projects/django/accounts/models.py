from django.conf import settings
from django.contrib.auth.models import AbstractUser
from django.db import models


class Member(AbstractUser):
    """Who borrows.

class NotAModel(models.Model):
    nothing = models.TextField()
    """

    first_name = None
    email = models.EmailField("e-mail (unique)", unique=True)
    friends = models.ManyToManyField("self")

    class Role(models.TextChoices):
        READER = "reader"
        STAFF = "staff"

    role = models.CharField(
        max_length=10,  # it's short :)
        choices=Role.choices,
        default=Role.READER,
    )

    def greeting(self):
        local = models.CharField(max_length=5)
        return f"Hello {self.email!r:#>20} {local}"


class Profile(models.Model):
    member = models.OneToOneField(settings.AUTH_USER_MODEL, on_delete=models.CASCADE, primary_key=True)
    photo = models.ImageField(null = True)
    address = models.GenericIPAddressField(null=True)
    preferences: dict = models.JSONField(default=dict)
    signature = models.BinaryField()
    biography = models.TextField(db_index=True)
