"""Excel 文件的各个部分：工作表拆成行和单元格，其余原样保留。edit_workbook.py 用它。"""

import os
import posixpath
import re
import sys
import zipfile
from datetime import date
from html import unescape
from xml.sax.saxutils import escape

from references import Insertion, column_letters, column_number, copied

MAIN_TYPES = {
    ".xlsx": b"application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml",
    ".xltx": b"application/vnd.openxmlformats-officedocument.spreadsheetml.template.main+xml",
    ".xlsm": b"application/vnd.ms-excel.sheet.macroEnabled.main+xml",
    ".xltm": b"application/vnd.ms-excel.template.macroEnabled.main+xml",
}
WORKBOOK = "xl/workbook.xml"
ROW = re.compile(r"<((?:\w+:)?)row\b([^>]*?)(?:/>|>(.*?)</\1row>)", re.S)
CELL = re.compile(r"<((?:\w+:)?)c\b([^>]*?)(?:/>|>(.*?)</\1c>)", re.S)
FORMULA = re.compile(r"<((?:\w+:)?)f\b([^>]*?)(?:/>|>([^<]*)</\1f>)")
RESULT = re.compile(r"<((?:\w+:)?)v\b[^>]*?(?:/>|>[^<]*</\1v>)")


def attributes_of(text):
    return dict(re.findall(r'([\w:]+)\s*=\s*"([^"]*)"', text))


def written(attributes):
    return "".join(f' {name}="{value}"' for name, value in attributes.items())


class Sheet:
    def __init__(self, part, name, xml):
        self.part, self.name = part, name
        opening = re.search(r"<((?:\w+:)?)sheetData\s*(/?)>", xml)
        self.prefix = opening[1]
        closing = f"</{self.prefix}sheetData>"
        end = opening.end() if opening[2] else xml.index(closing)
        self.before, self.after = xml[: opening.start()], xml[end:].removeprefix(closing)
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

    def xml(self):
        prefix, found = self.prefix, [self.before, f"<{self.prefix}sheetData>"]
        for number, (row, cells) in sorted(self.rows.items()):
            found.append(f"<{prefix}row{written({**row, 'r': number})}>")
            for column, (cell, inner) in sorted(cells.items()):
                place = written({"r": "", **cell, "r": f"{column_letters(column)}{number}"})
                found.append(f"<{prefix}c{place}" + (f">{inner}</{prefix}c>" if inner else "/>"))
            found.append(f"</{prefix}row>")
        return "".join([*found, f"</{prefix}sheetData>", self.after])

    def formulas(self):
        """行号、列号、单元格的属性和内容。"""
        for number, (_, cells) in self.rows.items():
            for column, (cell, inner) in list(cells.items()):
                if FORMULA.search(inner):
                    yield number, column, cell, inner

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


class Workbook:
    def __init__(self, path):
        with open(path, "rb") as file:
            if file.read(4) == b"\xd0\xcf\x11\xe0":
                sys.exit(f"{path} 是旧的 .xls 格式，或设有打开密码。请先在 Excel 或 WPS 里去掉密码，另存为 .xlsx")
        with zipfile.ZipFile(path) as package:
            self.parts = {name: package.read(name) for name in package.namelist()}
        if WORKBOOK not in self.parts:
            sys.exit(f"{path} 不是 .xlsx 文件")
        targets = self.relations(WORKBOOK)
        self.sheets = {}
        for sheet in re.findall(r"<(?:\w+:)?sheet\b([^>]*)>", self.text(WORKBOOK)):
            sheet = attributes_of(sheet)
            part = targets[next(value for name, value in sheet.items() if name.endswith(":id"))]
            if "sheetData" in self.text(part):
                name = unescape(sheet["name"])
                self.sheets[name] = Sheet(part, name, self.text(part))
        self.date_styles = self.find_date_styles()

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

    def insert_rows(self, name, at, count, like):
        """返回到插入处为止、所以不包括新行的公式。"""
        sheet, insertion = self.sheet(name), Insertion(name, at, count)
        for other in self.sheets.values():
            other.write_out_shared_formulas()
            for number, column, cell, inner in other.formulas():
                place = f"{other.name}!{column_letters(column)}{insertion.row(number) if other is sheet else number}"
                inner = insertion.formulas_in(inner, other.name, place)
                other.rows[number][1][column] = (cell, insertion.places_in(inner) if other is sheet else inner)
            other.after = insertion.formulas_in(other.after, other.name, f"{other.name} 的条件格式或下拉列表")
        sheet.before = re.sub(r"<(?:\w+:)?dimension\b[^>]*>", lambda match: insertion.places_in(match[0]), sheet.before)
        sheet.after = insertion.places_in(sheet.after)

        own_parts = self.relations(sheet.part).values()
        for part in self.parts:
            text = self.text(part) if part.endswith((".xml", ".vml")) else ""
            if part in own_parts and part.endswith(".vml"):
                text = insertion.notes_in(text)
            elif part in own_parts:
                text = insertion.places_in(insertion.formulas_in(text, name, name))
            elif part == WORKBOOK:
                text = insertion.formulas_in(text, "", "名称或打印区域")
            elif part.startswith(("xl/charts/", "xl/drawings/")):
                text = insertion.formulas_in(text, "", "图表")
            elif part.startswith("xl/pivotCache/") and f'sheet="{escape(name)}"' in text:
                text = re.sub(r"<worksheetSource\b[^>]*>", lambda match: insertion.places_in(match[0]), text)
            else:
                continue
            if text:
                self.parts[part] = text.encode()

        row, cells = sheet.rows.get(like or at - 1, ({}, {}))
        row = {key: value for key, value in row.items() if key not in ("hidden", "collapsed")}
        styles = {column: cell["s"] for column, (cell, _) in cells.items() if "s" in cell}
        sheet.rows = {insertion.row(number): content for number, content in sheet.rows.items()}
        for number in range(at, at + count):
            sheet.rows[number] = (dict(row), {column: ({"s": style}, "") for column, style in styles.items()})
        return list(dict.fromkeys(insertion.just_missed))

    def set_cell(self, name, reference, value):
        sheet = self.sheet(name)
        place = re.fullmatch(r"([A-Z]{1,3})([1-9]\d{0,6})", reference)
        if not place:
            sys.exit(f"“{reference}”不是单元格，应写成 B5 这样")
        row, cells = sheet.rows.setdefault(int(place[2]), ({}, {}))
        row.pop("spans", None)
        column, prefix = column_number(place[1]), sheet.prefix
        if 't="shared"' in cells.get(column, ({}, ""))[1]:
            sheet.write_out_shared_formulas()
        style = cells.get(column, ({}, ""))[0].get("s")
        cell = {"s": style} if style else {}
        if style in self.date_styles and re.fullmatch(r"\d{4}-\d\d-\d\d", str(value)):
            starts_later = re.search(r'date1904="(1|true)"', self.text(WORKBOOK))
            value = (date.fromisoformat(value) - (date(1904, 1, 1) if starts_later else date(1899, 12, 30))).days
        if value is None or value == "":
            inner = ""
        elif isinstance(value, bool):
            cell["t"], inner = "b", f"<{prefix}v>{int(value)}</{prefix}v>"
        elif isinstance(value, (int, float)):
            inner = f"<{prefix}v>{value!r}</{prefix}v>"
        elif str(value).startswith("=") and len(value) > 1:
            inner = f"<{prefix}f>{escape(value[1:])}</{prefix}f>"
        else:
            cell["t"] = "inlineStr"
            inner = f'<{prefix}is><{prefix}t xml:space="preserve">{escape(str(value))}</{prefix}t></{prefix}is>'
        cells[column] = (cell, inner)

    def forget_results(self):
        """改动以后，文件里存着的计算结果可能是旧的。WPS 的单元格图片不是算出来的。"""
        for sheet in self.sheets.values():
            for number, column, cell, inner in sheet.formulas():
                if "DISPIMG(" not in inner:
                    cell = {name: value for name, value in cell.items() if name != "t"}
                    sheet.rows[number][1][column] = (cell, RESULT.sub("", inner))

    def take_results(self, calculated):
        """从另一个程序算好的副本里取结果。返回错误值，以及没有结果的公式个数。"""
        errors, missing = [], 0
        for sheet in self.sheets.values():
            rows = calculated.sheets[sheet.name].rows if sheet.name in calculated.sheets else {}
            for number, column, cell, inner in sheet.formulas():
                if RESULT.search(inner):
                    continue
                kind, result = rows.get(number, ({}, {}))[1].get(column, ({}, ""))
                result, kind = RESULT.search(result), kind.get("t", "n")
                if not result or kind == "s" or "#NAME?" in result[0]:
                    missing += 1
                    continue
                if kind == "e":
                    errors.append(f"{sheet.name}!{column_letters(column)}{number}")
                value = re.sub(r"</?(?:\w+:)?v\b", lambda tag: re.sub(r"(?:\w+:)?v", f"{sheet.prefix}v", tag[0]), result[0])
                cell = {**cell, "t": kind} if kind != "n" else cell
                end = FORMULA.search(inner).end()
                sheet.rows[number][1][column] = (cell, inner[:end] + value + inner[end:])
        return errors, missing

    def calculate_when_opened(self):
        text = self.text(WORKBOOK)
        text = re.sub(r'(<(?:\w+:)?calcPr\b[^>]*?)\sfullCalcOnLoad="[^"]*"', r"\1", text)
        text = re.sub(r"(<(?:\w+:)?calcPr\b)", r'\1 fullCalcOnLoad="1"', text)
        self.parts[WORKBOOK] = text.encode()

    def save(self, path):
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
            parts["[Content_Types].xml"] = parts["[Content_Types].xml"].replace(b'"' + known + b'"', b'"' + wanted + b'"')
        with zipfile.ZipFile(path, "w", zipfile.ZIP_DEFLATED) as package:
            for name, data in parts.items():
                package.writestr(name, data)
