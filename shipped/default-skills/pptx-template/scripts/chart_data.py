"""幻灯片里图表的数据：画出来的数字，和“编辑数据”时打开的小表格。template_deck.py 用它。"""

import io
import posixpath
import zipfile
from xml.dom import minidom
from xml.sax.saxutils import escape

CHART = 'xmlns:c="http://schemas.openxmlformats.org/drawingml/2006/chart"'
OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006/relationships"
PACKAGE = "http://schemas.openxmlformats.org/package/2006"
SHEET = "http://schemas.openxmlformats.org/spreadsheetml/2006/main"
SHEET_TYPE = "application/vnd.openxmlformats-officedocument.spreadsheetml"


def children(node, name):
    return [inner for inner in node.childNodes if inner.nodeName == name] if node else []


def points(node):
    """序号到文字；有几层类目时取最里面的一层。"""
    if not node:
        return {}
    levels = node.getElementsByTagName("c:lvl")
    found = (levels[0] if levels else node).getElementsByTagName("c:pt")
    words = ((point, point.getElementsByTagName("c:v")) for point in found)
    return {
        int(point.getAttribute("idx")): text[0].firstChild.data for point, text in words if text and text[0].firstChild
    }


def title_of(chart):
    """图表标题里的文字。"""
    titles = children(chart.getElementsByTagName("c:chart")[0], "c:title")
    return titles[0].getElementsByTagName("a:t") if titles else []


def series_of(chart):
    return chart.getElementsByTagName("c:ser")


def read_chart(chart):
    """第一行是标题和各系列的名称，下面每个类目一行。"""
    names, columns, categories = [], [], {}
    for series in series_of(chart):
        parts = {
            name: next(iter(children(series, name)), None) for name in ("c:tx", "c:cat", "c:val", "c:xVal", "c:yVal")
        }
        names.append("".join(points(parts["c:tx"]).values()))
        columns.append(points(parts["c:val"] or parts["c:yVal"]))
        categories = categories or points(parts["c:cat"] or parts["c:xVal"])
    length = max([*categories, *(index for column in columns for index in column), -1]) + 1
    rows = [[categories.get(index, ""), *(column.get(index, "") for column in columns)] for index in range(length)]
    title = "".join(node.firstChild.data for node in title_of(chart) if node.firstChild)
    return [[title, *names], *rows]


def fault_of(chart, rows):
    width = len(series_of(chart)) + 1
    if any(not children(series, "c:val") for series in series_of(chart)):
        return "是散点图或气泡图，数据要在 PowerPoint 里改"
    if len(rows) < 2 or any(len(row) != width for row in rows):
        return f"至少两行，每行应有 {width} 格：类目和 {width - 1} 个系列"
    if any(not isinstance(value, (int, float, type(None))) for row in rows[1:] for value in row[1:]):
        return "的数据应是数字，不带单位和千位逗号"
    return None


def reference(kind, area, values, form=""):
    found = (
        f'<c:pt idx="{index}"><c:v>{escape(str(value))}</c:v></c:pt>'
        for index, value in enumerate(values)
        if value is not None
    )
    form = f"<c:formatCode>{escape(form or 'General')}</c:formatCode>" if kind == "num" else ""
    cache = f'{form}<c:ptCount val="{len(values)}"/>{"".join(found)}'
    return f"<c:{kind}Ref><c:f>Sheet1!{area}</c:f><c:{kind}Cache>{cache}</c:{kind}Cache></c:{kind}Ref>"


def write_chart(chart, rows):
    """样式不变，只换标题、名称和数字。"""
    for node in title_of(chart)[:1] if rows[0][0] else []:
        for other in title_of(chart)[1:]:
            other.parentNode.parentNode.removeChild(other.parentNode)
        for old in list(node.childNodes):
            node.removeChild(old)
        node.appendChild(chart.createTextNode(str(rows[0][0])))
    last = len(rows)
    for number, series in enumerate(series_of(chart), 1):
        letter = chr(65 + number) if number < 26 else "A" + chr(65 + number - 26)
        forms = children(series, "c:val")[0].getElementsByTagName("c:formatCode")
        form = forms[0].firstChild.data if forms and forms[0].firstChild else ""
        new = {
            "c:tx": reference("str", f"${letter}$1", [rows[0][number]]),
            "c:cat": reference("str", f"$A$2:$A${last}", [row[0] for row in rows[1:]]),
            "c:val": reference("num", f"${letter}$2:${letter}${last}", [row[number] for row in rows[1:]], form),
        }
        for name, xml in new.items():
            for node in children(series, name):
                made = minidom.parseString(f"<{name} {CHART}>{xml}</{name}>").documentElement
                made.removeAttribute("xmlns:c")
                series.replaceChild(chart.importNode(made, True), node)
        adjust_points(series, last - 1)


def adjust_points(series, count):
    """单独设置过的点和标签：手工写的是旧数字；多出来的没有对应的点；新的点和最后一个一样有标签。"""
    labels = {}
    for node in [*series.getElementsByTagName("c:dLbl"), *series.getElementsByTagName("c:dPt")]:
        index = int(node.getElementsByTagName("c:idx")[0].getAttribute("val"))
        for text in children(node, "c:tx"):
            node.removeChild(text)
        if index >= count:
            node.parentNode.removeChild(node)
        elif node.nodeName == "c:dLbl":
            labels[index] = node
    if labels and sorted(labels) == list(range(len(labels))):
        for index in range(len(labels), count):
            last = labels[index - 1]
            labels[index] = last.parentNode.insertBefore(last.cloneNode(True), last.nextSibling)
            labels[index].getElementsByTagName("c:idx")[0].setAttribute("val", str(index))


def workbook(rows):
    """“编辑数据”时打开的表格。"""

    def cell(value):
        if value is None:
            return "<c/>"
        if isinstance(value, (int, float)):
            return f"<c><v>{value}</v></c>"
        return f'<c t="inlineStr"><is><t>{escape(str(value))}</t></is></c>'

    data = "".join(f"<row>{''.join(map(cell, row))}</row>" for row in [["", *rows[0][1:]], *rows[1:]])
    relation = (
        '<Relationships xmlns="{}/relationships"><Relationship Id="rId1" Type="{}/{}" Target="{}"/></Relationships>'
    )
    parts = {
        "[Content_Types].xml": f'<Types xmlns="{PACKAGE}/content-types">'
        '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>'
        f'<Override PartName="/xl/workbook.xml" ContentType="{SHEET_TYPE}.sheet.main+xml"/>'
        f'<Override PartName="/xl/worksheets/sheet1.xml" ContentType="{SHEET_TYPE}.worksheet+xml"/></Types>',
        "_rels/.rels": relation.format(PACKAGE, OFFICE, "officeDocument", "xl/workbook.xml"),
        "xl/workbook.xml": f'<workbook xmlns="{SHEET}" xmlns:r="{OFFICE}">'
        '<sheets><sheet name="Sheet1" sheetId="1" r:id="rId1"/></sheets></workbook>',
        "xl/_rels/workbook.xml.rels": relation.format(PACKAGE, OFFICE, "worksheet", "worksheets/sheet1.xml"),
        "xl/worksheets/sheet1.xml": f'<worksheet xmlns="{SHEET}"><sheetData>{data}</sheetData></worksheet>',
    }
    file = io.BytesIO()
    with zipfile.ZipFile(file, "w", zipfile.ZIP_DEFLATED) as package:
        for name, xml in parts.items():
            package.writestr(name, f'<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n{xml}')
    return file.getvalue()


def store_chart(package, part, rows):
    chart = package.xml(part)
    write_chart(chart, rows)
    package.store(part, chart)
    for node, target in package.relations(part)[2]:
        if node.getAttribute("Type").endswith("/package") and posixpath.splitext(target)[1] == ".xlsx":
            package.parts[target] = workbook(rows)
