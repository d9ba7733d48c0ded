from django.apps import AppConfig


class BillingConfig(AppConfig):
    default_auto_field = "django.db.models.AutoField"
    name = "billing"
    label = "pay"
