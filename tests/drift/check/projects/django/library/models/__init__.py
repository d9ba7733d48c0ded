from .books import *
from .loans import Loan, Overdue, Statistic
from ..shelves import Shelf
