"""工作表里的“表格”（套用表格格式以后有名称的区域）：它的列名和表头必须一致，否则 Excel 说文件有问题。"""

import re
import sys
from html import unescape
from xml.sax.saxutils import escape

from references import column_letters, column_number

COLUMN = re.compile(r"<((?:\w+:)?)tableColumn\b[^>]*?(?:/>|(?<!/)>.*?</\1tableColumn>)", re.S)


def attribute(xml, name, default=""):
    found = re.search(rf'\s{name}="([^"]*)"', xml)
    return unescape(found[1]) if found else default


class Table:
    def __init__(self, xml):
        self.xml = xml
        opening = re.search(r"<(?:\w+:)?table\b[^>]*>", xml)[0]
        self.name = attribute(opening, "displayName")
        self.area = attribute(opening, "ref")
        left, self.top, right, self.bottom = (
            int(end) if end.isdigit() else column_number(end) for end in re.findall("[A-Z]+|[0-9]+", self.area)
        )
        self.columns = range(left, right + 1)
        self.header = self.top if attribute(opening, "headerRowCount", "1") == "1" else None
        self.totals = self.bottom if attribute(opening, "totalsRowCount", "0") != "0" else None

    def names(self):
        return [attribute(column[0], "name") for column in COLUMN.finditer(self.xml)]

    def calculated(self):
        found = zip(self.columns, COLUMN.finditer(self.xml))
        return [number for number, column in found if "calculatedColumnFormula" in column[0]]

    def refuse(self, shift):
        """和 Excel 一样，不删表头和汇总行，也不删光数据。"""
        if not shift.removed:
            return
        lines = range(self.top, self.bottom + 1) if shift.is_rows else self.columns
        rest = {line for line in lines if line not in shift.removed}
        fixed = {self.header, self.totals} - {None} if shift.is_rows else set()
        if not fixed <= rest or not rest - fixed:
            sys.exit(f"不能删掉表格“{self.name}”（{self.area}）的表头、汇总行或全部数据，请用户在 Excel 里处理")

    def shift_columns(self, shift):
        """返回新的 XML、删掉的列名，以及新列的位置和名称。"""
        found = [column[0] for column in COLUMN.finditer(self.xml)]
        names, added = self.names(), {}
        kept = [text for number, text in zip(self.columns, found) if number not in shift.removed]
        if shift.count > 0 and self.columns.start < shift.at < self.columns.stop:
            last = max(int(attribute(text, "id")) for text in found)
            prefix = re.match(r"<((?:\w+:)?)", found[0])[1]
            for index in range(shift.count):
                number = next(number for number in range(1, 99_999) if f"列{number}" not in names)
                names.append(f"列{number}")
                added[shift.at + index] = names[-1]
                text = f'<{prefix}tableColumn id="{last + index + 1}" name="{names[-1]}"/>'
                kept.insert(shift.at - self.columns.start + index, text)
        start, end = self.xml.index(found[0]), self.xml.rindex(found[-1]) + len(found[-1])
        xml = self.xml[:start] + "".join(kept) + self.xml[end:]
        xml = re.sub(r'(tableColumns\b[^>]*\scount=")\d+', rf"\g<1>{len(kept)}", xml)
        gone = [name for number, name in zip(self.columns, names) if number in shift.removed]
        return xml, gone, added

    def renamed(self, column, name):
        """返回新的 XML 和原来的列名。"""
        found = list(COLUMN.finditer(self.xml))[column - self.columns.start]
        old = attribute(found[0], "name")
        if not isinstance(name, str) or not name or name in self.names() and name != old:
            sys.exit(f"{column_letters(column)} 列是表格“{self.name}”的表头，应当是文字，而且不能和别的列相同")
        text = re.sub(r'(\sname=")[^"]*', lambda match: match[1] + escape(name, {'"': "&quot;"}), found[0], count=1)
        return self.xml[: found.start()] + text + self.xml[found.end() :], old

    def taller(self):
        """加上下面一行，和在 Excel 里接着填写一样。"""
        area = re.sub(r"\d+$", str(self.bottom + 1), self.area)
        return self.xml.replace(f'ref="{self.area}"', f'ref="{area}"')


def rename_column(formula, table, old, new):
    """表1[金额] 这样的引用；new 为空表示这一列已经删掉。"""

    def reference(match):
        column = "[" + re.sub(r"(['\[\]#@])", r"'\1", old) + "]"
        if column not in match[0]:
            return match[0]
        return match[0].replace(column, "[" + re.sub(r"(['\[\]#@])", r"'\1", new) + "]") if new else "#REF!"

    return re.sub(rf"(?<![\w.]){re.escape(table)}\[(?:'.|[^\[\]']|\[(?:'.|[^\[\]'])*\])*\]", reference, formula)
