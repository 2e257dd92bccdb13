"""公式里的引用：插入、删除行列以后各自指向哪里。edit_workbook.py 用它。"""

import re
from html import unescape
from xml.sax.saxutils import escape

MOST_ROWS, MOST_COLUMNS = 1_048_576, 16_384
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
RULE = re.compile(r"<((?:\w+:)?(?:conditionalFormatting|dataValidation))\b[^>]*(?<!/)>.*?</\1>", re.S)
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


def parts_of(end):
    """$B$5 的四个部分；整行、整列的引用缺其中两个。"""
    return re.fullmatch(r"(\$?(?=[A-Z]))?([A-Z]*)(\$?)(\d*)", end).groups("")


def copied(formula, rows, columns):
    """公式复制到下面若干行、右面若干列时的样子：没有 $ 的部分跟着变。"""

    def moved(end):
        fixed_column, letters, fixed_row, number = parts_of(end)
        if letters and not fixed_column:
            letters = column_letters(column_number(letters) + columns)
        if number and not fixed_row:
            number = int(number) + rows
        return f"{fixed_column}{letters}{fixed_row}{number}"

    def reference(match):
        ends = [moved(end) for end in (match["first"], match["last"]) if end]
        return (match["sheet"] or "") + ":".join(ends) if ends else match[0]

    return REFERENCE.sub(reference, formula)


class Shift:
    """在一张工作表的第 at 行（列）之前插入 count 行（列）；count 小于 0 时，从第 at 行（列）起删除。"""

    def __init__(self, sheet, at, count, is_rows, like=0, extends=False):
        self.sheet, self.at, self.count, self.is_rows = sheet, at, count, is_rows
        self.removed = range(at, at - count)
        # 新行和哪一边是一类，就看它沿用哪一边的格式。
        self.follows_next, self.extends = like >= at, extends
        self.missed, self.broken = [], []

    def point(self, number):
        """删掉的没有新位置。"""
        if number in self.removed:
            return None
        return min(number + self.count, MOST_ROWS if self.is_rows else MOST_COLUMNS) if number >= self.at else number

    def span(self, first, last, grows):
        if self.removed:
            first = self.at if first in self.removed else self.point(first)
            last = self.at - 1 if last in self.removed else self.point(last)
            return (first, last) if first <= last else None
        if grows and first == self.at and self.follows_next:
            return first, self.point(last)
        if grows and last == self.at - 1 and not self.follows_next:
            return first, last + self.count
        return self.point(first), self.point(last)

    def numbers(self, reference):
        """引用里的行号（列号）。整列的引用没有行号。"""
        ends = [parts_of(end) for end in reference.split(":")]
        return [int(end[3]) if self.is_rows else column_number(end[1]) for end in ends if end[3 if self.is_rows else 1]]

    def area(self, reference, grows=False):
        """A1 或 A1:B5 的新位置；全部删掉了就是空的。"""
        numbers = self.numbers(reference)
        if not numbers:
            return reference
        found = self.span(numbers[0], numbers[-1], grows)
        if found is None:
            return ""
        ends = reference.split(":")
        if len(ends) == 1 and found[0] < found[1]:
            ends *= 2
        moved = []
        for end, number in zip(ends, found):
            fixed_column, letters, fixed_row, row = parts_of(end)
            letters, row = (letters, number) if self.is_rows else (column_letters(number), row)
            moved.append(f"{fixed_column}{letters}{fixed_row}{row}")
        return ":".join(moved)

    def areas(self, text, grows=False):
        return " ".join(filter(None, (self.area(reference, grows) for reference in text.split())))

    def formula(self, formula, owner, place):
        """owner 是公式所在的工作表，没有写明工作表的引用指向它。"""

        def reference(match):
            name = match["sheet"][:-1].strip("'").replace("''", "'") if match["sheet"] else owner
            if not match["first"] or name.lower() != self.sheet.lower():
                return match[0]
            old = match["first"] + (f":{match['last']}" if match["last"] else "")
            numbers = self.numbers(old)
            is_range = len(numbers) == 2 and numbers[0] < numbers[1]
            new = self.area(old, is_range and self.extends)
            if not new:
                self.broken.append(f"{place} {formula}")
            elif is_range and not self.removed and self.area(old, True) != new:
                self.missed.append(f"{place} {formula}")
            return (match["sheet"] or "") + (new or "#REF!")

        return REFERENCE.sub(reference, formula)

    def formulas_in(self, xml, owner, place):
        def moved(text, before=0, after=0):
            """公式先挪到 before 行（列）以后的样子，再跟着移动，再挪 after 行（列）。"""

            def formula(match):
                found = self.formula(self.copied(unescape(match[3]), before), owner, place)
                return match[1] + escape(self.copied(found, after))

            def link(match):
                return match[1] + escape(self.formula(unescape(match[2]), owner, place), {'"': "&quot;"})

            return LINK.sub(link, FORMULA.sub(formula, text))

        found, position = [], 0
        for match in RULE.finditer(xml) if owner == self.sheet else ():
            found += moved(xml[position : match.start()]), moved(match[0], *self.offsets(match[0]))
            position = match.end()
        return "".join([*found, moved(xml[position:])])

    def copied(self, formula, count):
        return copied(formula, *((count, 0) if self.is_rows else (0, count))) if count else formula

    def offsets(self, rule):
        """条件格式和下拉列表的公式，是按区域的第一格写的。第一格可能删掉了，前面也可能多出新行。"""
        area = re.search(r'(?:\ssqref="|<xm:sqref>)([^"<]+)', rule)
        old = [number for reference in area[1].split() for number in self.numbers(reference)] if area else []
        new = (
            [number for reference in self.areas(area[1], True).split() for number in self.numbers(reference)]
            if old
            else []
        )
        if not new:
            return 0, 0
        first = min(old)
        heir = self.removed.stop if first in self.removed else first
        return heir - first, min(new) - self.point(heir)

    def places_in(self, xml):
        """合并单元格、筛选、下拉列表、批注、分页，以及图片、印章和控件的位置。"""
        # 下拉列表和条件格式像格式一样，新行也有；迷你图只占一格。
        xml = re.sub(r'(\ssqref=")([^"]*)', lambda match: match[1] + self.areas(match[2], True), xml)
        xml = re.sub(
            r"(<xm:sqref>)([^<]*)(?=</xm:sqref>\s*(</x14:sparkline>)?)",
            lambda match: match[1] + self.areas(match[2], not match[3]),
            xml,
        )
        if not self.is_rows:
            xml = re.sub(r"<((?:\w+:)?autoFilter)\b[^>]*(?<!/)>.*?</\1>", self.filters, xml, flags=re.S)
        # 筛选的区域跟着数据变长；表格自己的筛选要和表格一样长，由表格决定。
        grows = self.extends and not re.search(r"<(?:\w+:)?table\b", xml)
        xml = re.sub(
            r'(<(?:\w+:)?autoFilter\b[^>]*)?(\s(?:ref|r1|r2)=")([^"]*)',
            lambda match: (match[1] or "") + match[2] + self.areas(match[3], grows and bool(match[1])),
            xml,
        )
        breaks = "rowBreaks" if self.is_rows else "colBreaks"
        xml = re.sub(rf"<((?:\w+:)?{breaks})\b.*?</\1>", self.breaks, xml, flags=re.S)
        xml = re.sub(r"<((?:\w+:)?(?:twoCellAnchor|oneCellAnchor|anchor))\b.*?</\1>", self.anchor, xml, flags=re.S)
        return without_empty(xml) if self.removed else xml

    def filters(self, match):
        """筛选的条件记的是区域里的第几列，从 0 数起。"""
        old = re.search(r'\sref="([^"]+)"', match[0])[1]
        new = self.area(old)
        if not new:
            return match[0]

        def one(found):
            column = self.point(self.numbers(old)[0] + int(found[3]))
            return f"{found[2]}{column - self.numbers(new)[0]}{found[4]}" if column else ""

        return re.sub(
            r'((<(?:\w+:)?filterColumn\b[^>]*\scolId=")(\d+)(.*?(?:</(?:\w+:)?filterColumn>)))',
            one,
            match[0],
            flags=re.S,
        )

    def breaks(self, match):
        def one(found):
            number = self.point(int(found[2]) + 1)
            return "" if number is None else re.sub(r'\sid="\d+"', f' id="{number - 1}"', found[0])

        return re.sub(r'<((?:\w+:)?brk)\b[^>]*\sid="(\d+)"[^>]*>', one, match[0])

    def ends(self, first, last, keeps_size=False):
        """图形从哪里到哪里，从 0 数起。所在的行列都删掉时，图形留在那里，大小不变。"""
        found = self.span(first + 1, last + 1, False)
        if found is None or keeps_size:
            start = self.at - 1 if first + 1 in self.removed else self.point(first + 1) - 1
            return start, start + last - first
        return found[0] - 1, found[1] - 1

    def anchor(self, match):
        tag = "row" if self.is_rows else "col"
        numbers = [int(number) for number in re.findall(rf"<(?:\w+:)?{tag}>(\d+)<", match[0])]
        if 'editAs="absolute"' in match[0] or not numbers:
            return match[0]
        moved = iter(self.ends(numbers[0], numbers[-1], 'editAs="oneCell"' in match[0]))
        return re.sub(rf"(<(?:\w+:)?{tag}>)\d+", lambda found: found[1] + str(next(moved)), match[0])

    def notes_in(self, vml):
        """批注的方框和控件，行号和列号从 0 数起。方框跟着它的单元格，大小不变。"""
        tag, index = ("Row", 2) if self.is_rows else ("Column", 0)

        def shape(match):
            place = re.search(rf"(<(?:\w+:)?{tag}>)(\d+)", match[0])
            old = int(place[2]) if place else None
            if place and old + 1 in self.removed:
                return ""
            new = self.point(old + 1) - 1 if place else None

            def anchor(found):
                numbers = found[2].split(",")
                ends = int(numbers[index]), int(numbers[index + 4])
                ends = (max(end + new - old, 0) for end in ends) if place else self.ends(*ends)
                numbers[index], numbers[index + 4] = (f" {number}" for number in ends)
                return found[1] + ",".join(numbers)

            text = match[0].replace(place[0], f"{place[1]}{new}") if place else match[0]
            return re.sub(r"(<(?:\w+:)?Anchor>)((?:[\s\d]+,){7}[\s\d]+)", anchor, text)

        return re.sub(r"<((?:\w+:)?shape)\b.*?</\1>", shape, vml, flags=re.S)


def without_empty(xml):
    """位置全部删掉的元素，和因此空了的列表：留着它们，Excel 会说文件有问题。"""
    xml = re.sub(r'<((?:\w+:)?\w+)\b[^>]*\s(?:ref|sqref)=""[^>]*?(?:/>|(?<!/)>.*?</\1>)', "", xml, flags=re.S)
    xml = re.sub(r'<(?:\w+:)?mergeCell\b[^>]*\sref="([A-Z]+\d+)(?::\1)?"[^>]*>', "", xml)
    for tag in ("dataValidation", "conditionalFormatting", "sparkline"):
        gone = rf"<x14:{tag}\b(?:(?!</x14:{tag}>).)*<xm:sqref></xm:sqref>.*?</x14:{tag}>"
        xml = re.sub(gone, "", xml, flags=re.S)
    group = r"<x14:sparklineGroup\b(?:(?!</x14:sparklineGroup>|<x14:sparkline>).)*</x14:sparklineGroup>"
    xml = re.sub(group, "", xml, flags=re.S)
    lists = "mergeCells|hyperlinks|dataValidations|conditionalFormattings|sparklineGroups|protectedRanges|ignoredErrors"
    for tag in (lists, "rowBreaks|colBreaks", "ext", "extLst"):
        xml = re.sub(rf"<((?:\w+:)?(?:{tag}))\b[^>]*(?<!/)>\s*</\1>", "", xml)

    def counted(match):
        children = re.findall(r"<(?:\w+:)?(?:mergeCell|dataValidation|brk)\b[^>]*>", match[0])
        manual = sum(' man="' in child for child in children)
        opening = re.sub(r'\scount="\d+"', f' count="{len(children)}"', match[1])
        return re.sub(r'\smanualBreakCount="\d+"', f' manualBreakCount="{manual}"', opening) + match[3]

    lists = "mergeCells|dataValidations|rowBreaks|colBreaks"
    return re.sub(rf"(<((?:\w+:)?(?:{lists}))\b[^>]*>)(.*?</\2>)", counted, xml, flags=re.S)
