"""体检一个 Excel 文件：结构、公式、错误值、存成文本的数字，以及用 openpyxl 保存会丢失的内容。只需要 Python 3。

用法: python check_workbook.py 文件.xlsx
发现错误值时退出码为 1。
"""

import re
import sys
from collections import Counter
from html import unescape

from references import REFERENCE, column_letters
from workbook import DATE, FORMULA, RESULT, WORKBOOK, Workbook, is_number, run


def formulas_left_behind(formulas):
    """像 D6 =B5*C5 这样整条算着别的行的公式。多半是插入或删除行时没有跟着移动，结果是别处的数。"""
    shapes = Counter((column, re.sub(r"\d+", "", formula)) for _, column, formula in formulas)
    for row, column, formula in formulas:
        references = [match[0] for match in REFERENCE.finditer(formula) if match["first"]]
        rows = {re.sub(r"^[A-Z]+", "", reference) for reference in references}
        is_repeated = shapes[column, re.sub(r"\d+", "", formula)] > 1
        if len(references) > 1 and len(rows) == 1 and rows != {str(row)} and rows.pop().isdigit() and is_repeated:
            yield f"{column_letters(column)}{row} ={formula}"


def main(path):
    workbook = Workbook(path)
    errors, uncalculated = [], 0
    for sheet in workbook.sheets.values():
        sheet.write_out_shared_formulas()
        formulas, texts, columns = [], Counter(), [0]
        for number, (_, cells) in sheet.rows.items():
            for column, (cell, inner) in cells.items():
                formula, result = FORMULA.search(inner), RESULT.search(inner)
                if formula:
                    formulas.append((number, column, unescape(formula[3] or "")))
                    # openpyxl 给没有算过的公式留一个空的结果；算出空文字的，类型是 str。
                    uncalculated += not (result and (result[2] or cell.get("t") == "str"))
                elif cell.get("t") in ("s", "str", "inlineStr"):
                    value = workbook.value(sheet, number, column) or ""
                    if is_number(value) or DATE.match(value):
                        texts[f"{'日期' if DATE.match(value) else '数字'}: {column_letters(column)} 列"] += 1
                if cell.get("t") == "e" and result:
                    errors.append(f"{sheet.name}!{column_letters(column)}{number} {result[2]}")
                columns.append(column if inner else 0)

        rows = [number for number, (_, cells) in sheet.rows.items() if any(inner for _, inner in cells.values())]
        facts = [f"到 {column_letters(max(columns))}{max(rows)} 为止" if rows else "空的"]
        merged = re.findall(r"<(?:\w+:)?mergeCell ", sheet.after)
        facts += [f"公式 {len(formulas)}", f"合并区域 {len(merged)}"]
        hidden_columns = [column_letters(number) for number in sorted(sheet.hidden_columns())[:20]]
        hidden_rows = [str(number) for number in sheet.rows if sheet.is_hidden(number)]
        if sheet.is_out_of_sight:
            facts.append("工作表已隐藏")
        if hidden_columns:
            facts.append("隐藏列 " + "、".join(hidden_columns))
        if hidden_rows:
            facts.append(
                f"隐藏行 {len(hidden_rows)} 行（{'、'.join(hidden_rows[:10])}{'…' if len(hidden_rows) > 10 else ''}）"
            )
        found = re.search(r'<(?:\w+:)?autoFilter\b[^>]*\sref="([^"]+)"', sheet.after)
        if found:
            facts.append(f"筛选 {found[1]}")
        facts += [f"表格“{table.name}” {table.area}" for table in workbook.tables(sheet).values()]
        if re.search(r'<(?:\w+:)?sheetProtection\b[^>]*\ssheet="(1|true)"', sheet.after):
            facts.append("设有保护，修改前先问用户")
        print(f"[{sheet.name}] " + "，".join(facts))
        for place, count in texts.items():
            print(f"    存成文本的{place} {count} 个")
        left_behind = list(formulas_left_behind(formulas))
        if left_behind:
            print(f"    公式算的是别的行，请核对 {len(left_behind)} 个: {'；'.join(left_behind[:10])}")

    names = re.findall(r'<(?:\w+:)?definedName\b[^>]*\bname="(?!_xlnm)([^"]*)"', workbook.text(WORKBOOK))
    if names:
        print("名称: " + "、".join(names))
    if uncalculated:
        print(f"{uncalculated} 个公式没有计算结果：文件由程序生成，还没有在 Excel 里打开保存过")
    lost = found_in(workbook)
    if lost:
        print("用 openpyxl 保存会丢失或变样: " + "、".join(lost))
    if errors:
        print(f"错误值 {len(errors)} 个: " + "；".join(errors[:20]))
        sys.exit(1)


def found_in(workbook):
    names = workbook.parts
    drawings = [data for name, data in names.items() if re.match(r"xl/drawings/drawing\d+\.xml", name)]
    sheets = b"".join(data for name, data in names.items() if name.startswith("xl/worksheets/sheet"))
    kinds = {
        "宏": any(name.endswith("vbaProject.bin") for name in names),
        "形状和文本框": any(b"<xdr:sp " in drawing or b"<xdr:sp>" in drawing for drawing in drawings),
        "图片和印章": any(name.startswith("xl/media/") for name in names),
        "WPS 单元格图片": "xl/cellimages.xml" in names,
        "引用其他工作表的下拉列表": b"x14:dataValidation " in sheets,
        "部分条件格式": b"x14:conditionalFormatting " in sheets,
        "迷你图": b"x14:sparkline" in sheets,
        "批注的回复": any(name.startswith("xl/threadedComments/") for name in names),
        "图表的部分格式": any(name.startswith("xl/charts/chart") for name in names),
        "切片器": any(name.startswith("xl/slicers/") for name in names),
        "表单控件": any(name.startswith("xl/ctrlProps/") for name in names),
        "外部链接": any(name.startswith("xl/externalLinks/") for name in names),
        "查询连接": "xl/connections.xml" in names,
        "自动展开的公式": "xl/metadata.xml" in names,
    }
    return [kind for kind, is_there in kinds.items() if is_there]


if __name__ == "__main__":
    run(main, __doc__, 1)
