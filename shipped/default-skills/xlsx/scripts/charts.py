"""图表里存着一份它画的数字。单元格改了以后，预览、WPS 和别的程序先看到的还是旧的，所以一起更新。"""

import re
from html import unescape
from xml.sax.saxutils import escape

from references import column_number, parts_of

SOURCE = re.compile(r"(<((?:\w+:)?)f>([^<]+)</\2f>\s*)(<\2(num|str|multiLvlStr)Cache>)(.*?)(</\2\5Cache>)", re.S)
AREA = re.compile(r"('(?:[^']|'')+'|[^'!,()]+)!(\$?[A-Z]+\$?\d+)(?::(\$?[A-Z]+\$?\d+))?")


def update_charts(workbook):
    """返回还不知道新数字的图表个数。"""
    unknown = 0
    for part in workbook.parts:
        if not re.fullmatch(r"xl/charts/chart\d*\.xml", part):
            continue
        text, before = workbook.text(part), unknown

        def cache(match):
            nonlocal unknown
            try:
                points = points_of(workbook, unescape(match[3]), 'plotVisOnly val="0"' in text)
            except LookupError:
                unknown += unknown == before
                return match[0]
            if points is None or match[5] == "multiLvlStr":
                return match[0]
            return match[1] + match[4] + refreshed(match[6], match[2], points, match[5] == "num") + match[7]

        new = SOURCE.sub(cache, text)
        if new != text:
            workbook.parts[part] = new.encode()
    return unknown


def points_of(workbook, formula, with_hidden):
    """区域里的值，按顺序；引用的是别的文件或名称时没有。"""
    points = []
    areas = list(AREA.finditer(formula))
    if not areas or re.sub(r"[(),\s]", "", AREA.sub("", formula)):
        return None
    for area in areas:
        sheet = workbook.sheets.get(area[1].strip("'").replace("''", "'"))
        if not sheet:
            return None
        _, left, _, top = parts_of(area[2])
        _, right, _, bottom = parts_of(area[3] or area[2])
        columns = range(column_number(left), column_number(right) + 1)
        hidden = () if with_hidden else sheet.hidden_columns()
        for row in range(int(top), int(bottom) + 1):
            if with_hidden or not sheet.is_hidden(row):
                points += [workbook.value(sheet, row, column) for column in columns if column not in hidden]
    return points


def refreshed(cache, prefix, points, is_number):
    """没有变的点原样保留。"""
    old = {
        match[2]: match
        for match in re.finditer(
            rf'(<{prefix}pt idx="(\d+)"[^>]*>)\s*<{prefix}v>([^<]*)</{prefix}v>\s*</{prefix}pt>', cache
        )
    }
    found = []
    for index, value in enumerate(points):
        if value is None or (is_number and not isinstance(value, float)):
            continue
        known = old.get(str(index))
        if known and same(unescape(known[3]), value):
            found.append(known[0])
            continue
        opening = known[1] if known else f'<{prefix}pt idx="{index}">'
        text = f"{value:.15g}" if isinstance(value, float) else escape(value)
        found.append(f"{opening}<{prefix}v>{text}</{prefix}v></{prefix}pt>")
    count = f'<{prefix}ptCount val="{len(points)}"/>'
    head = re.match(rf"\s*(<{prefix}formatCode>.*?</{prefix}formatCode>)?", cache, re.S)[0]
    return head + count + "".join(found)


def same(text, value):
    if not isinstance(value, float):
        return text == value
    try:
        return abs(float(text) - value) <= 1e-12 * abs(value)
    except ValueError:
        return False
