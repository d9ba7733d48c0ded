from django.db import models
from django.db.models import CharField as Text, Q
from django.db.models.functions import Lower

from common import bases
from common.bases import OPTIONAL, Printable, Stamped


class Country(models.Model):
    code = Text(max_length=2, primary_key=True)
    number = models.PositiveSmallIntegerField(unique=True)

    class Meta: db_table = "countries"


class Author(Printable, Stamped):
    name = Text(max_length=80, db_column="fullName", db_index=True)
    born = models.DateField(**OPTIONAL)
    country = models.ForeignKey(to="Country", on_delete=models.PROTECT, related_name="authors")
    home = models.ForeignKey(Country, models.PROTECT, to_field="number", db_column="home", related_name="+")


class Book(bases.Public):
    title = models.CharField(max_length=200)
    price = (
        models.DecimalField(max_digits=7, decimal_places=2, default=0)
    )
    rating = models.FloatField(null=True)
    in_print = models.BooleanField(default=True)
    authors = models.ManyToManyField(Author, related_name="books")
    sold_in = models.ManyToManyField("library.Country", db_table="markets")
    readers = models.ManyToManyField("accounts.Member", through="Loan")
    countries_in_which_this_book_has_been_translated_and_published = models.ManyToManyField(Country, related_name="+")

    class Meta(bases.Public.Meta):
        indexes = [
            models.Index(
                fields=["-price", "title"],
                name="book_price",
            ),
            models.Index(fields=["rating"], condition=Q(in_print=True), name="book_rating"),
            models.Index(Lower("title"), "price", name="%(class)s_lower_title"),
        ]
        constraints = [models.UniqueConstraint(fields=["title"], condition=Q(in_print=True), name="book_one_title")]


class AudioBook(Book):
    length = models.DurationField()
    starts = models.TimeField(null=True)

    class Meta:
        verbose_name = "audio book"


class Magazine(bases.Public):
    changed = None


class Bestseller(Book):
    class Meta:
        proxy = True


class Chapter(models.Model):
    book = models.ForeignKey(Bestseller, on_delete=models.CASCADE)
    recording = models.ForeignKey(AudioBook, null=True, on_delete=models.SET_NULL, related_name="+", db_index=False)

    class Meta:
        order_with_respect_to = "book"
