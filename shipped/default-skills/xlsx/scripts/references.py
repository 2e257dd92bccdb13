"""公式里的引用：插入行以后各自指向哪里。edit_workbook.py 用它。"""

import re
from html import unescape
from xml.sax.saxutils import escape

MOST_ROWS = 1_048_576
CELL = r"\$?[A-Z]{1,3}\$?\d{1,7}"
# 字符串和表格的列名里也可能有像 A1 的文字，所以一并认出它们，再原样放回。
REFERENCE = re.compile(
    r'"(?:[^"]|"")*"'
    r"|(?P<sheet>(?:'(?:[^']|'')+'|(?:\[\d+\])?[\w.]+)!)?(?<![\w.$])"
    rf"(?P<first>{CELL}|\$?\d{{1,7}}(?=:)|\$?[A-Z]{{1,3}}(?=:))(?::(?P<last>{CELL}|\$?\d{{1,7}}|\$?[A-Z]{{1,3}}))?"
    r"(?![\w.(!\[])"
    r"|\[[^\[\]]*\]"
)
# 文字是公式的元素：在单元格、下拉列表、条件格式、名称、图表和表格里。
FORMULA = re.compile(
    r"(<((?:\w+:)?(?:f|formula|formula1|formula2|definedName|calculatedColumnFormula|totalsRowFormula))\b[^>]*(?<!/)>)"
    r"([^<]+)(?=</\2>)"
)
# 值是引用的属性：文件里的链接、显示单元格文字的文本框、控件。
LINK = re.compile(r'(\s(?:location|textlink|fmlaLink|fmlaRange)=")([^"]+)')


def column_number(letters):
    number = 0
    for letter in letters:
        number = number * 26 + ord(letter) - 64
    return number


def column_letters(number):
    letters = ""
    while number:
        number, rest = divmod(number - 1, 26)
        letters = chr(65 + rest) + letters
    return letters


def copied(formula, rows, columns):
    """公式复制到下面若干行、右面若干列时的样子：没有 $ 的部分跟着变。"""

    def moved(end):
        fixed_column, letters, fixed_row, number = re.fullmatch(r"(\$?)([A-Z]*)(\$?)(\d*)", end).groups()
        if letters and not fixed_column:
            letters = column_letters(column_number(letters) + columns)
        if number and not fixed_row and (letters or not fixed_column):
            number = int(number) + rows
        return f"{fixed_column}{letters}{fixed_row}{number}"

    def reference(match):
        ends = [moved(end) for end in (match["first"], match["last"]) if end]
        return (match["sheet"] or "") + ":".join(ends) if ends else match[0]

    return REFERENCE.sub(reference, formula)


class Insertion:
    """在一张工作表的第 at 行之前插入 count 行。"""

    def __init__(self, sheet, at, count):
        self.sheet, self.at, self.count = sheet, at, count
        # 到插入处的上一行为止的区域，例如合计：它们不包括新行。
        self.just_missed = []

    def row(self, number):
        return min(number + self.count, MOST_ROWS) if number >= self.at else number

    def areas(self, text):
        """A1:B5 这样的区域，可以有几个。"""
        return re.sub(r"\d+", lambda number: str(self.row(int(number[0]))), text)

    def formula(self, formula, owner, place):
        """owner 是公式所在的工作表，没有写明工作表的引用指向它。"""

        def reference(match):
            first, last = match["first"], match["last"] or ""
            name = match["sheet"][:-1].strip("'").replace("''", "'") if match["sheet"] else owner
            if not first or name.lower() != self.sheet.lower():
                return match[0]
            rows = [int(number) for number in re.findall(r"\d+", f"{first}:{last}")]
            if len(rows) == 2 and rows[0] < rows[1] == self.at - 1:
                self.just_missed.append(f"{place} {formula}")
            return (match["sheet"] or "") + self.areas(first) + (f":{self.areas(last)}" if last else "")

        return REFERENCE.sub(reference, formula)

    def formulas_in(self, xml, owner, place):
        xml = FORMULA.sub(lambda match: match[1] + escape(self.formula(unescape(match[3]), owner, place)), xml)

        def link(match):
            return match[1] + escape(self.formula(unescape(match[2]), owner, place), {'"': "&quot;"})

        return LINK.sub(link, xml)

    def places_in(self, xml):
        """合并单元格、筛选、下拉列表、批注、表格、分页，以及图片、印章和控件的位置。"""
        xml = re.sub(r'(\s(?:ref|sqref|r1|r2)=")([^"]*)', lambda match: match[1] + self.areas(match[2]), xml)
        xml = re.sub(r"(<xm:sqref>)([^<]*)", lambda match: match[1] + self.areas(match[2]), xml)
        xml = re.sub(r"<((?:\w+:)?rowBreaks)\b.*?</\1>", self.breaks, xml, flags=re.S)
        return re.sub(r"<((?:\w+:)?(?:twoCellAnchor|oneCellAnchor|anchor))\b.*?</\1>", self.anchor, xml, flags=re.S)

    def breaks(self, match):
        return re.sub(r'(\sid=")(\d+)', lambda row: row[1] + str(self.row(int(row[2]) + 1) - 1), match[0])

    def anchor(self, match):
        rows = [int(row) for row in re.findall(r"<(?:\w+:)?row>(\d+)<", match[0])]
        moved = [self.row(row + 1) - 1 for row in rows]  # 从 0 数起
        if 'editAs="absolute"' in match[0]:
            moved = rows
        elif 'editAs="oneCell"' in match[0]:
            moved = [row + moved[0] - rows[0] for row in rows]
        remaining = iter(moved)
        return re.sub(r"(<(?:\w+:)?row>)\d+", lambda row: row[1] + str(next(remaining)), match[0])

    def notes_in(self, vml):
        """批注的方框，行号从 0 数起。"""

        def anchor(match):
            numbers = match[2].split(",")
            for index in (2, 6):
                numbers[index] = f" {self.row(int(numbers[index]) + 1) - 1}"
            return match[1] + ",".join(numbers)

        vml = re.sub(r"(<(?:\w+:)?Row>)(\d+)", lambda row: row[1] + str(self.row(int(row[2]) + 1) - 1), vml)
        return re.sub(r"(<(?:\w+:)?Anchor>)((?:[\s\d]+,){7}[\s\d]+)", anchor, vml)
