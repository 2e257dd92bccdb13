"""Excel 文件的各个部分：工作表拆成行和单元格，其余原样保留。edit_workbook.py 用它。"""

import errno
import json
import os
import posixpath
import re
import sys
import zipfile
import zlib
from datetime import date
from html import unescape
from xml.parsers import expat
from xml.sax.saxutils import escape

from references import column_letters, column_number, copied
from tables import Table, rename_column

MAIN_TYPES = {
    ".xlsx": b"application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml",
    ".xltx": b"application/vnd.openxmlformats-officedocument.spreadsheetml.template.main+xml",
    ".xlsm": b"application/vnd.ms-excel.sheet.macroEnabled.main+xml",
    ".xltm": b"application/vnd.ms-excel.template.macroEnabled.main+xml",
}
MOST_UNPACKED = 2**30
WORKBOOK = "xl/workbook.xml"
ROW = re.compile(r"<((?:\w+:)?)row\b([^>]*?)(?:/>|>(.*?)</\1row>)", re.S)
CELL = re.compile(r"<((?:\w+:)?)c\b([^>]*?)(?:/>|>(.*?)</\1c>)", re.S)
FORMULA = re.compile(r"<((?:\w+:)?)f\b([^>]*?)(?:/>|>([^<]*)</\1f>)")
RESULT = re.compile(r"<((?:\w+:)?)v\b[^>]*?(?:/>|>([^<]*)</\1v>)")
COLUMN = re.compile(r"<(?:\w+:)?col\b([^>]*?)/?>(?:</(?:\w+:)?col>)?")
# 2010 年以后才有的函数，文件里要写前缀，否则 Excel 显示 #NAME?。
NEWER = re.compile(
    r'"(?:[^"]|"")*"|(?<![\w.])(IFS|SWITCH|CONCAT|TEXTJOIN|MAXIFS|MINIFS|XLOOKUP|XMATCH|IFNA|DAYS|NUMBERVALUE|XOR|'
    r"FORMULATEXT|SHEETS?|ISFORMULA|RANK\.(?:EQ|AVG)|STDEV\.[SP]|VAR\.[SP]|PERCENTILE\.(?:INC|EXC)|QUARTILE\.(?:INC|EXC)|"
    r"PERCENTRANK\.(?:INC|EXC)|MODE\.SNGL|CEILING\.MATH|FLOOR\.MATH|TEXTBEFORE|TEXTAFTER)(?=\()",
    re.I,
)
SPILLING = re.compile(
    r"(?<![\w.])(FILTER|SORT|SORTBY|UNIQUE|SEQUENCE|RANDARRAY|LET|LAMBDA|TEXTSPLIT|VSTACK|HSTACK)\(", re.I
)

# [金额] 前面没有表格的名称，或者 [1] 是别的文件：LibreOffice 不一定算得出来。
NAMELESS = re.compile(r"<(?:\w+:)?f\b[^>]*>(?:[^<\[]|\w\[(?:[^<\[\]]|\[[^<\]]*\])*\])*(?<!\w)\[")

DATE = re.compile(r"^\s*\d{4}([-/]\d{1,2}([-/]\d{1,2})?|年\d{1,2}月(\d{1,2}日)?)\s*$")


def is_number(text):
    """以 0 开头的和超过 10 位的是编号、手机号、证件号，它们本来就该是文本。"""
    digits = text.strip().lstrip("-+¥$").rstrip("%").replace(",", "")
    whole = digits.partition(".")[0]
    return re.fullmatch(r"\d+(\.\d+)?", digits) is not None and len(whole) <= 10 and (whole == "0" or whole[0] != "0")


def attributes_of(text):
    return dict(re.findall(r'([\w:]+)\s*=\s*"([^"]*)"', text))


def written(attributes):
    return "".join(f' {name}="{value}"' for name, value in attributes.items())


def ends_of(area):
    """A1:B5 的左、上、右、下。"""
    ends = [(column_number(column), int(row)) for column, row in re.findall(r"([A-Z]+)(\d+)", area)]
    return *ends[0], *ends[-1]


class Sheet:
    def __init__(self, part, name, xml, is_out_of_sight):
        self.part, self.name, self.is_out_of_sight = part, name, is_out_of_sight
        opening = re.search(r"<((?:\w+:)?)sheetData\s*(/?)>", xml)
        self.prefix = opening[1]
        closing = f"</{self.prefix}sheetData>"
        end = opening.end() if opening[2] else xml.index(closing)
        self.before, self.after = xml[: opening.start()], xml[end if opening[2] else end + len(closing) :]
        # 行号到 (属性, {列号: (属性, 内容)})。有些程序不写行号和列号，按顺序数。
        self.rows, number = {}, 0
        for _, row, content in ROW.findall(xml[opening.end() : end]):
            row, cells, column = attributes_of(row), {}, 0
            number = int(row.get("r", number + 1))
            for _, cell, inner in CELL.findall(content):
                cell = attributes_of(cell)
                column = column_number(re.match("[A-Z]+", cell["r"])[0]) if "r" in cell else column + 1
                cells[column] = (cell, inner)
            self.rows[number] = (row, cells)
        self.old_results = {}

    def xml(self):
        prefix, found = self.prefix, [self.before, f"<{self.prefix}sheetData>"]
        for number, (row, cells) in sorted(self.rows.items()):
            found.append(f"<{prefix}row{written({**row, 'r': number})}>")
            for column, (cell, inner) in sorted(cells.items()):
                place = written({"r": "", **cell, "r": f"{column_letters(column)}{number}"})
                found.append(f"<{prefix}c{place}" + (f">{inner}</{prefix}c>" if inner else "/>"))
            found.append(f"</{prefix}row>")
        return "".join([*found, f"</{prefix}sheetData>", self.after])

    def cell(self, row, column):
        return self.rows.get(row, ({}, {}))[1].get(column, ({}, ""))

    def formulas(self):
        """行号、列号、单元格的属性和内容。"""
        for number, (_, cells) in self.rows.items():
            for column, (cell, inner) in list(cells.items()):
                if FORMULA.search(inner):
                    yield number, column, cell, inner

    def columns(self):
        """每段列宽的首列、末列和属性。"""
        return [
            (int(column["min"]), int(column["max"]), column)
            for column in map(attributes_of, COLUMN.findall(self.before))
        ]

    def hidden_columns(self):
        found = (
            range(first, last + 1) for first, last, column in self.columns() if column.get("hidden") in ("1", "true")
        )
        return {number for numbers in found for number in numbers}

    def is_hidden(self, row):
        return self.rows.get(row, ({}, {}))[0].get("hidden") in ("1", "true")

    def arrays(self):
        """占好几格的公式，以及是不是新版 Excel 自动展开的：别的不能拆开。"""
        for _, _, cell, inner in self.formulas():
            attributes = attributes_of(FORMULA.search(inner)[2])
            if attributes.get("t") in ("array", "dataTable") and ":" in attributes.get("ref", ""):
                yield attributes["ref"], "cm" in cell

    def results(self):
        """公式的单元格，以及数组公式结果占的其余单元格。"""
        yield from self.formulas()
        for area, _ in list(self.arrays()):
            left, top, right, bottom = ends_of(area)
            for row in range(top, bottom + 1):
                for column in range(left, right + 1):
                    cell, inner = self.cell(row, column)
                    if inner and not FORMULA.search(inner):
                        yield row, column, cell, inner

    def write_out_shared_formulas(self):
        """向下填充的公式只存一次，其余单元格指向它。插入行以后它们不再一致，所以先逐格写出来。"""
        masters = {}
        for number, column, cell, inner in self.formulas():
            prefix, attributes, formula = FORMULA.search(inner).groups()
            attributes = attributes_of(attributes)
            if attributes.get("t") != "shared":
                continue
            if formula:
                masters[attributes["si"]] = (number, column, unescape(formula))
            first_row, first_column, formula = masters[attributes["si"]]
            formula = escape(copied(formula, number - first_row, column - first_column))
            inner = FORMULA.sub(lambda _: f"<{prefix}f>{formula}</{prefix}f>", inner, count=1)
            self.rows[number][1][column] = (cell, inner)

    def shift_rows(self, shift, like):
        """新行沿用第 like 行的格式。"""
        row, cells = self.rows.get(like, ({}, {}))
        row = {key: value for key, value in row.items() if key not in ("hidden", "collapsed")}
        styles = {column: cell["s"] for column, (cell, _) in cells.items() if "s" in cell}
        moved = {shift.point(number): content for number, content in self.rows.items()}
        moved.pop(None, None)
        for number in range(shift.at, shift.at + shift.count):
            moved[number] = (dict(row), {column: ({"s": style}, "") for column, style in styles.items()})
        self.rows = moved

    def shift_columns(self, shift, like):
        new = range(shift.at, shift.at + shift.count)
        for row, cells in self.rows.values():
            row.pop("spans", None)
            style = cells.get(like, ({}, ""))[0].get("s")
            moved = {shift.point(column): content for column, content in cells.items()}
            moved.pop(None, None)
            cells.clear()
            cells.update(moved)
            cells.update({column: ({"s": style}, "") for column in new if style})
        found = []
        for first, last, column in self.columns():
            shown = {key: value for key, value in column.items() if key not in ("hidden", "collapsed")}
            if first <= like <= last and new:
                found.append((new[0], new[-1], shown))
            # 插入处在一段的中间时，这一段分成两截。
            is_split = new and first < shift.at <= last
            for ends in ((first, shift.at - 1), (shift.at, last)) if is_split else ((first, last),):
                span = shift.span(*ends, False)
                if span:
                    found.append((*span, column))
        columns = (
            written({**column, "min": first, "max": last})
            for first, last, column in sorted(found, key=lambda one: one[0])
        )
        columns = "".join(f"<{self.prefix}col{column}/>" for column in columns)
        columns = columns and f"<{self.prefix}cols>{columns}</{self.prefix}cols>"
        self.before = re.sub(r"<((?:\w+:)?cols)\b.*?</\1>", lambda _: columns, self.before, flags=re.S)


def unpacked(package):
    """每个部分的内容。别有用心的文件很小，解开却能占满内存；正常的 Office 文件也不用 DOCTYPE。"""
    if sum(part.file_size for part in package.infolist()) > MOST_UNPACKED:
        sys.exit("文件解开后超过 1 GB，没有打开。它可能有害；确实需要时，请用户在 Office 里打开，压缩图片或拆开后另存")
    parts = {name: package.read(name) for name in package.namelist() if not name.endswith("/")}
    if any(b"<!DOCTYPE" in data[:1000] for name, data in parts.items() if name.endswith((".xml", ".rels"))):
        raise zipfile.BadZipFile
    # 改动按 UTF-8 写回。
    own = (data for name, data in parts.items() if name.startswith("xl/") and name.endswith(".xml"))
    if any(data[:2] in (b"\xff\xfe", b"\xfe\xff") for data in own):
        raise zipfile.BadZipFile
    return parts


class Workbook:
    def __init__(self, path):
        with open(path, "rb") as file:
            if file.read(4) == b"\xd0\xcf\x11\xe0":
                sys.exit(f"{path} 是旧的 .xls 格式，或设有打开密码。请先在 Excel 或 WPS 里去掉密码，另存为 .xlsx")
        with zipfile.ZipFile(path) as package:
            self.parts = unpacked(package)
        check_xml(self.parts)
        if WORKBOOK not in self.parts:
            sys.exit(f"{path} 不是 .xlsx 文件")
        targets = self.relations(WORKBOOK)
        self.sheets = {}
        for sheet in re.findall(r"<(?:\w+:)?sheet\b([^>]*)>", self.text(WORKBOOK)):
            sheet = attributes_of(sheet)
            part = targets.get(next(value for name, value in sheet.items() if name.endswith(":id")))
            if part not in self.parts:
                raise zipfile.BadZipFile
            if "sheetData" in self.text(part):
                name = unescape(sheet["name"])
                self.sheets[name] = Sheet(part, name, self.text(part), "idden" in sheet.get("state", ""))
        self.date_styles = self.find_date_styles()
        self.shared_strings = None

    def text(self, part):
        return self.parts[part].decode("utf-8-sig") if part in self.parts else ""

    def relations(self, part):
        folder, base = posixpath.split(part)
        relations = map(attributes_of, re.findall(r"<Relationship\b([^>]*)>", self.text(f"{folder}/_rels/{base}.rels")))
        return {
            relation["Id"]: posixpath.normpath(posixpath.join("/", folder, relation["Target"])).lstrip("/")
            for relation in relations
            if relation.get("TargetMode") != "External"
        }

    def find_date_styles(self):
        """日期存成天数，只有单元格的格式说明它是日期。"""
        styles = self.text("xl/styles.xml")
        dates = {*range(14, 18), 22, *range(27, 32), 36, *range(50, 59)}
        for form in map(attributes_of, re.findall(r"<(?:\w+:)?numFmt\b([^>]*)>", styles)):
            if re.search("[yd]", re.sub(r"&quot;.*?&quot;|\[[^\]]*\]|\\.", "", form["formatCode"]), re.I):
                dates.add(int(form["numFmtId"]))
        cells = re.search(r"<((?:\w+:)?cellXfs)\b.*?</\1>", styles, re.S)
        forms = map(attributes_of, re.findall(r"<(?:\w+:)?xf\b([^>]*)>", cells[0] if cells else ""))
        return {str(index) for index, form in enumerate(forms) if int(form.get("numFmtId", 0)) in dates}

    def sheet(self, name):
        if name not in self.sheets:
            sys.exit(f"没有工作表“{name}”。有这些: {'、'.join(self.sheets)}")
        return self.sheets[name]

    def own_parts(self, sheet, kind):
        return [part for part in self.relations(sheet.part).values() if part.startswith(f"xl/{kind}/")]

    def tables(self, sheet):
        return {part: Table(self.text(part)) for part in self.own_parts(sheet, "tables")}

    def shift(self, shift, like):
        """插入或删除整行、整列。"""
        sheet = self.sheet(shift.sheet)
        self.refuse_to_cut(sheet, shift)
        if not shift.is_rows:
            headers = self.shift_table_columns(sheet, shift)
        for other in self.sheets.values():
            quoted = escape(shift.sheet.replace("'", "''"))
            if other is sheet or any(quoted in inner for _, _, _, inner in other.formulas()):
                other.write_out_shared_formulas()
            for number, column, cell, inner in other.formulas():
                row, letters = number, column
                if other is sheet:
                    row, letters = (shift.point(number), column) if shift.is_rows else (number, shift.point(column))
                if row and letters:
                    inner = shift.formulas_in(inner, other.name, f"{other.name}!{column_letters(letters)}{row}")
                    other.rows[number][1][column] = (cell, shift.places_in(inner) if other is sheet else inner)
            other.after = shift.formulas_in(other.after, other.name, f"{other.name} 的条件格式或下拉列表")
        sheet.before = re.sub(
            r"<(?:\w+:)?dimension\b[^>]*>", lambda match: shift.places_in(match[0]) or match[0], sheet.before
        )
        self.keep_merged_values(sheet, shift)
        sheet.after = shift.places_in(sheet.after)

        own_parts = self.relations(sheet.part).values()
        for part in self.parts:
            text = self.text(part) if part.startswith("xl/") and part.endswith((".xml", ".vml")) else ""
            if part in own_parts and part.endswith(".vml"):
                text = shift.notes_in(text)
            elif part in own_parts:
                text = shift.places_in(shift.formulas_in(text, shift.sheet, shift.sheet))
            elif part == WORKBOOK:
                text = shift.formulas_in(text, "", "名称或打印区域")
            elif part.startswith(("xl/charts/", "xl/drawings/")):
                text = shift.formulas_in(text, "", "图表")
            elif part.startswith("xl/pivotCache/") and f'sheet="{escape(shift.sheet)}"' in text:
                text = re.sub(r"<worksheetSource\b[^>]*>", lambda match: shift.places_in(match[0]) or match[0], text)
            else:
                continue
            if text:
                self.parts[part] = text.encode()

        (sheet.shift_rows if shift.is_rows else sheet.shift_columns)(shift, like)
        if shift.is_rows:
            for number in range(shift.at, shift.at + shift.count):
                self.fill_calculated(sheet, number, shift.point(like))
        if not shift.is_rows:
            for row, column, name in headers:
                sheet.rows[row][1][column] = self.content(sheet, column, name, sheet.cell(row, column)[0].get("s"))

    def refuse_to_cut(self, sheet, shift):
        """Excel 也不让做的：拆开数组公式和数据透视表，删掉表格的表头。"""
        pivots = [
            attributes_of(re.search(r"<location\b([^>]*)>", self.text(part))[1])["ref"]
            for part in self.own_parts(sheet, "pivotTables")
        ]
        for kind, area in [
            *(("数组公式", area) for area, spills in sheet.arrays() if not spills),
            *(("数据透视表", area) for area in pivots),
        ]:
            numbers = shift.numbers(area)
            inside = [number for number in range(numbers[0], numbers[-1] + 1) if number in shift.removed]
            is_cut = (
                0 < len(inside) <= numbers[-1] - numbers[0] if shift.removed else numbers[0] < shift.at <= numbers[-1]
            )
            if is_cut or (inside and kind == "数据透视表"):
                sys.exit(f"{sheet.name}!{area} 是{kind}，不能从中间插入或删除，请用户在 Excel 里处理")
        for table in self.tables(sheet).values():
            table.refuse(shift)

    def shift_table_columns(self, sheet, shift):
        """返回表头里要填的新列名。"""
        headers = []
        for part, table in self.tables(sheet).items():
            xml, gone, added = table.shift_columns(shift)
            self.parts[part] = xml.encode()
            headers += [(table.header, column, name) for column, name in added.items() if table.header]
            for name in gone:
                self.rename_table_column(table.name, name, "", shift)
        return headers

    def rename_table_column(self, table, old, new, shift=None):
        def renamed(place):
            def formula(match):
                text = rename_column(unescape(match[3] or ""), table, old, new)
                if shift and text != unescape(match[3] or ""):
                    shift.broken.append(f"{place} {unescape(match[3])}")
                return match[0] if not match[3] else match[0].replace(f">{match[3]}<", f">{escape(text)}<")

            return formula

        for sheet in self.sheets.values():
            for number, column, cell, inner in sheet.formulas():
                place = f"{sheet.name}!{column_letters(column)}{number}"
                if "[" in inner and (not shift or sheet.name != shift.sheet or column not in shift.removed):
                    sheet.rows[number][1][column] = (cell, FORMULA.sub(renamed(place), inner))
        for part in self.parts:
            if part.startswith("xl/tables/"):
                other = re.compile(r"<((?:\w+:)?)(?:calculatedColumn|totalsRow)Formula\b([^>]*?)>([^<]*)<")
                self.parts[part] = other.sub(renamed("表格的列"), self.text(part)).encode()

    def keep_merged_values(self, sheet, shift):
        """合并单元格的内容存在第一格。第一格删掉时，内容留给剩下的部分。"""
        for area in re.findall(r'<(?:\w+:)?mergeCell\b[^>]*\sref="([^"]+)"', sheet.after) if shift.removed else ():
            left, top, right, bottom = ends_of(area)
            first, last = (top, bottom) if shift.is_rows else (left, right)
            if first in shift.removed and last not in shift.removed:
                heir = shift.removed[-1] + 1
                target = (heir, left) if shift.is_rows else (top, heir)
                if target[0] in sheet.rows:
                    sheet.rows[target[0]][1][target[1]] = sheet.cell(top, left)

    def fill_calculated(self, sheet, number, pattern):
        """表格里整列用同一个公式的列，新行也有它。"""
        for table in self.tables(sheet).values():
            for column in table.calculated():
                cell, inner = sheet.cell(pattern, column)
                formula = FORMULA.search(inner)
                if formula and formula[3] and table.top < number <= table.bottom and number != table.totals:
                    text = "=" + copied(unescape(formula[3]), number - pattern, 0)
                    sheet.rows[number][1][column] = self.content(sheet, column, text, cell.get("s"))

    def refuse_to_fill(self, sheet, reference, row, column):
        for area in re.findall(r'<(?:\w+:)?mergeCell\b[^>]*\sref="([^"]+)"', sheet.after):
            left, top, right, bottom = ends_of(area)
            if left <= column <= right and top <= row <= bottom and (column, row) != (left, top):
                sys.exit(
                    f"{sheet.name}!{reference} 在合并单元格 {area} 里，填了也看不见。内容要填在 {area.split(':')[0]}"
                )
        for area, _ in sheet.arrays():
            left, top, right, bottom = ends_of(area)
            if left <= column <= right and top <= row <= bottom:
                sys.exit(f"{sheet.name}!{reference} 在数组公式 {area} 里，不能单独修改，请用户在 Excel 里处理")

    def set_cell(self, name, reference, value):
        sheet = self.sheet(name)
        place = re.fullmatch(r"([A-Z]{1,3})([1-9]\d{0,6})", reference)
        if not place:
            sys.exit(f"“{reference}”不是单元格，应写成 B5 这样")
        number, column = int(place[2]), column_number(place[1])
        self.refuse_to_fill(sheet, reference, number, column)
        for part, table in self.tables(sheet).items():
            if column not in table.columns:
                continue
            if number == table.header:
                xml, old = table.renamed(column, value)
                self.parts[part] = xml.encode()
                self.rename_table_column(table.name, old, value)
            beyond = (sheet.cell(number, other)[1] for other in table.columns)
            if number == table.bottom + 1 and not table.totals and value not in (None, "") and not any(beyond):
                self.parts[part] = table.taller().encode()
                sheet.rows.setdefault(number, ({}, {}))
                self.fill_calculated(sheet, number, number - 1)
        row, cells = sheet.rows.setdefault(number, ({}, {}))
        row.pop("spans", None)
        cell, inner = cells.get(column, ({}, ""))
        if 't="shared"' in inner:
            sheet.write_out_shared_formulas()
        style = cell.get("s") or (row.get("s") if row.get("customFormat") in ("1", "true") else None)
        if not style:
            style = next((one.get("style") for first, last, one in sheet.columns() if first <= column <= last), None)
        cells[column] = self.content(sheet, column, value, style)

    def is_odd_text(self, name, reference):
        """存成了文本，而上一格不是。科目编码这样的列本来就该是文本。"""
        letters, row = re.fullmatch(r"([A-Z]+)(\d+)", reference).groups()
        sheet, row, column = self.sheet(name), int(row), column_number(letters)
        above, inner = sheet.cell(row - 1, column)
        is_like_above = not FORMULA.search(inner) and above.get("t") in ("s", "inlineStr")
        if is_like_above and is_number(self.value(sheet, row - 1, column) or ""):
            return False
        return sheet.cell(row, column)[0].get("t") == "inlineStr"

    def content(self, sheet, column, value, style):
        """单元格的属性和内容。"""
        cell, prefix = {"s": style} if style else {}, sheet.prefix
        if style in self.date_styles and re.fullmatch(r"\d{4}-\d\d-\d\d", str(value)):
            starts_later = re.search(r'date1904="(1|true)"', self.text(WORKBOOK))
            value = (date.fromisoformat(value) - (date(1904, 1, 1) if starts_later else date(1899, 12, 30))).days
        if value is None or value == "":
            return cell, ""
        if isinstance(value, bool):
            return {**cell, "t": "b"}, f"<{prefix}v>{int(value)}</{prefix}v>"
        # 超过 15 位的是卡号、证件号，当成数字会丢掉后面几位。
        if isinstance(value, (int, float)) and not (isinstance(value, int) and abs(value) >= 10**15):
            return cell, f"<{prefix}v>{value!r}</{prefix}v>"
        value = str(value)
        if value.startswith("=") and len(value) > 1:
            if SPILLING.search(value):
                sys.exit(f"{value} 会自动展开到别的单元格，只有用户在 Excel 里输入才有效")
            formula = NEWER.sub(lambda match: f"_xlfn.{match[1]}" if match[1] else match[0], value[1:])
            return cell, f"<{prefix}f>{escape(formula)}</{prefix}f>"
        text = escape(re.sub(r"[\x00-\x08\x0b\x0c\x0e-\x1f]", "", value))
        return {
            **cell,
            "t": "inlineStr",
        }, f'<{prefix}is><{prefix}t xml:space="preserve">{text}</{prefix}t></{prefix}is>'

    def value(self, sheet, row, column):
        """数字或文字；还没有算出来的公式抛出 LookupError。"""
        cell, inner = sheet.cell(row, column)
        result, kind = RESULT.search(inner), cell.get("t", "n")
        if not result and FORMULA.search(inner):
            raise LookupError
        if kind == "inlineStr":
            return words_in(inner)
        if not result or not result[2]:
            return None
        if kind == "s":
            if self.shared_strings is None:
                items = re.findall(
                    r"<((?:\w+:)?)si\b[^>]*?(?:/>|>(.*?)</\1si>)", self.text("xl/sharedStrings.xml"), re.S
                )
                self.shared_strings = [words_in(item) for _, item in items]
            return self.shared_strings[int(result[2])]
        return float(result[2]) if kind in ("n", "b") else unescape(result[2])

    def forget_results(self):
        """改动以后，文件里存着的计算结果可能是旧的。WPS 的单元格图片不是算出来的。"""
        for sheet in self.sheets.values():
            for number, column, cell, inner in list(sheet.results()):
                if "DISPIMG(" not in inner:
                    sheet.old_results[number, column] = (cell, inner)
                    cell = {name: value for name, value in cell.items() if name != "t"}
                    sheet.rows[number][1][column] = (cell, RESULT.sub("", inner))

    def take_results(self, calculated):
        """从另一个程序算好的副本里取结果。返回新出现的错误值、原来就有的错误值，以及没有结果的公式个数。"""
        errors, old_errors, missing = [], [], 0
        for sheet in self.sheets.values():
            other = calculated.sheets.get(sheet.name)
            for (number, column), (old_cell, old_inner) in sheet.old_results.items():
                result, kind = None, ""
                if other:
                    cell, inner = other.cell(number, column)
                    result, kind = RESULT.search(inner), cell.get("t", "n")
                if not result or kind == "s" or "#NAME?" in result[0] or (kind == "e" and NAMELESS.search(old_inner)):
                    missing += 1
                    continue
                old = RESULT.search(old_inner)
                if kind == "e":
                    place = f"{sheet.name}!{column_letters(column)}{number}"
                    (old_errors if old_cell.get("t") == "e" else errors).append(place)
                if old and old_cell.get("t", "n") == kind and is_same(old[2], result[2], kind):
                    sheet.rows[number][1][column] = (old_cell, old_inner)
                    continue
                cell, inner = sheet.rows[number][1][column]
                formula = FORMULA.search(inner)
                end = formula.end() if formula else 0
                value = f"<{sheet.prefix}v>{result[2] or ''}</{sheet.prefix}v>"
                if old_cell.get("t", "n") == kind:
                    cell = old_cell
                elif kind != "n":
                    cell = {**cell, "t": kind}
                sheet.rows[number][1][column] = (cell, inner[:end] + value + inner[end:])
        return errors, old_errors, missing

    def calculate_when_opened(self):
        text = self.text(WORKBOOK)
        text = re.sub(r'(<(?:\w+:)?calcPr\b[^>]*?)\sfullCalcOnLoad="[^"]*"', r"\1", text)
        text = re.sub(r"(<(?:\w+:)?calcPr\b)", r'\1 fullCalcOnLoad="1"', text)
        self.parts[WORKBOOK] = text.encode()

    def save(self, path, is_for_calculating=False):
        wanted = MAIN_TYPES.get(os.path.splitext(path)[1].lower())
        if not wanted:
            sys.exit(f"新文件的名称应以 {'、'.join(MAIN_TYPES)} 之一结尾: {path}")
        if "xl/vbaProject.bin" in self.parts and b"macroEnabled" not in wanted:
            sys.exit("原文件带有宏，新文件的名称请用 .xlsm 结尾")
        parts = {**self.parts, **{sheet.part: sheet.xml().encode() for sheet in self.sheets.values()}}
        # 计算顺序的缓存，Excel 自己会重建。
        parts.pop("xl/calcChain.xml", None)
        for part, entry in (("[Content_Types].xml", "Override"), ("xl/_rels/workbook.xml.rels", "Relationship")):
            parts[part] = re.sub(rf"<{entry}\b[^>]*calcChain\.xml[^>]*>".encode(), b"", parts[part])
        for known in MAIN_TYPES.values():
            parts["[Content_Types].xml"] = parts["[Content_Types].xml"].replace(
                b'"' + known + b'"', b'"' + wanted + b'"'
            )
        if is_for_calculating:
            # 图片可以链接到网上。计算不需要它们，下载却会告诉对方文件在谁手里。
            for part in filter(re.compile(r".*\.rels").fullmatch, parts):
                parts[part] = re.sub(rb"<Relationship\b[^>]*/image\"[^>]*>", without_address, parts[part])
        check_xml(parts)
        write_package(parts, path)


def without_address(relation):
    is_elsewhere = b'"External"' in relation[0]
    return re.sub(rb'\sTarget="[^"]*"', b' Target="none"', relation[0]) if is_elsewhere else relation[0]


def check_xml(parts):
    """一处写错，Excel 就打不开整个文件。"""
    for name, data in parts.items():
        if name.endswith((".xml", ".rels")):
            expat.ParserCreate().Parse(data, True)


def words_in(xml):
    """一格里的文字，不含注音。"""
    xml = re.sub(r"<((?:\w+:)?rPh)\b.*?</\1>", "", xml, flags=re.S)
    return unescape("".join(text for _, text in re.findall(r"<((?:\w+:)?t)\b[^>]*(?<!/)>([^<]*)</\1>", xml)))


def is_same(old, new, kind):
    """不同的程序算到最后一位会有出入。"""
    if kind != "n" or not old or not new:
        return old == new
    return abs(float(old) - float(new)) <= 1e-12 * abs(float(new))


def write_package(parts, path):
    """写完整了才换上去：磁盘满了或中途停下，原来的文件还在。"""
    path = os.path.realpath(path)
    if not os.path.isdir(os.path.dirname(path)):
        raise FileNotFoundError(errno.ENOENT, "", os.path.dirname(path))
    if os.path.exists(path) and not os.access(path, os.W_OK):
        raise PermissionError(errno.EACCES, "", path)
    unfinished = f"{path}.{os.getpid()}.tmp"
    try:
        with zipfile.ZipFile(unfinished, "w", zipfile.ZIP_DEFLATED) as package:
            for name, data in parts.items():
                package.writestr(name, data)
        os.replace(unfinished, path)
    finally:
        if os.path.exists(unfinished):
            os.unlink(unfinished)


def warn_if_open(path):
    """打开着的文件旁边有一个临时文件，各种软件的叫法不同。"""
    folder, name = os.path.split(path)
    marks = (f"~${name}", f"~${name[1:]}", f"~${name[2:]}", f".~{name}", f".~lock.{name}#")
    if any(os.path.exists(os.path.join(folder, mark)) for mark in marks):
        print(f"注意，{name} 正在别的软件里打开，没有保存的改动不在里面")


def run(main, usage, count):
    """用命令行的参数运行，出错时说人话。"""
    sys.stdout.reconfigure(errors="replace")
    arguments = sys.argv[1:]
    if len(arguments) != count:
        sys.exit(usage)
    try:
        warn_if_open(arguments[0])
        main(*arguments)
    except BrokenPipeError:
        # 例如后面接了 head。
        os.dup2(os.open(os.devnull, os.O_WRONLY), sys.stdout.fileno())
        sys.exit("输出没有读完就停了：列出的内容不全，要保存的文件也可能没有保存")
    except FileNotFoundError as error:
        sys.exit(f"找不到: {error.filename}")
    except OSError as error:
        if error.errno == errno.ENOSPC:
            sys.exit("磁盘满了，没有保存。原来的文件没有变")
        sys.exit(f"无法读写 {error.filename2 or error.filename}：可能正在 Excel 或 WPS 里打开，或者是只读的")
    except json.JSONDecodeError as error:
        sys.exit(f"JSON 写法有误，第 {error.lineno} 行第 {error.colno} 个字附近")
    except (zipfile.BadZipFile, zlib.error, expat.ExpatError, RuntimeError):
        sys.exit(f"{arguments[0]} 已损坏，或不是 .xlsx、.xlsm、.xltx、.xltm 文件")
