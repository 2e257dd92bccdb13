"""修改现有的 Excel 文件：插入和删除行列、填写单元格。其余原样保留，包括图片、印章、下拉列表和宏。只需要 Python 3。

所有工作表的公式、合并单元格、隐藏行、批注、图表和名称都跟着移动，和在 Excel 里插入、删除一样。

用法: python edit_workbook.py 原文件.xlsx 新文件.xlsx 改动.json
改动按顺序执行，行号和列号以前面的改动做完之后为准:

[
  {"sheet": "明细", "insert": 5, "count": 1},
  {"sheet": "明细", "set": {"A5": "2024-03-08", "B5": "打印纸", "C5": 980.5, "D5": 4, "E5": "=C5*D5"}},
  {"sheet": "明细", "delete": 9, "count": 2},
  {"sheet": "汇总", "insert": "D"},
  {"sheet": "汇总", "delete": "F"}
]

数字是行，字母是列。新行插在第 insert 行之前，格式沿用上一行；插在表头下面时加上 "like": 6，沿用插入前的第 6 行。
加上 "extend": true，到插入处为止的合计、图表和名称就把新行包括进去；没有加而漏掉的，会逐个列出来。
填写时 null 表示清空；日期格式的单元格里，"2024-03-08" 会存成真正的日期。
有 LibreOffice 时用它算出公式的结果，并更新图表。出现新的错误值时退出码为 1。
"""

import json
import os
import re
import shutil
import subprocess
import sys
import tempfile
from pathlib import Path

from charts import update_charts
from references import Shift, column_number
from workbook import DATE, Workbook, is_number, run


def line_of(value, is_rows):
    """5 是第 5 行，"D" 是第 4 列。"""
    if is_rows:
        return value if isinstance(value, int) and value > 0 else None
    return column_number(value) if isinstance(value, str) and re.fullmatch("[A-Z]{1,3}", value) else None


def shift_lines(workbook, number, change):
    kind = "insert" if "insert" in change else "delete"
    is_rows = not isinstance(change[kind], str)
    at, count = line_of(change[kind], is_rows), change.get("count", change.get("rows", 1))
    like = line_of(change["like"], is_rows) if "like" in change else (at or 1) - 1
    if at is None or like is None or not isinstance(count, int) or count < 1:
        sys.exit(f'第 {number} 项改动的 {kind} 和 like 应是行号（5）或列号（"D"），count 是大于 0 的整数')
    name, unit = change["sheet"], "行" if is_rows else "列"
    shift = Shift(name, at, count if kind == "insert" else -count, is_rows, like, change.get("extend", False))
    workbook.shift(shift, like)
    print(
        f"{name}: "
        + (
            f"在 {change[kind]} {unit}之前插入了 {count} {unit}"
            if kind == "insert"
            else f"从 {change[kind]} {unit}起删除了 {count} {unit}"
        )
    )
    for place in dict.fromkeys(shift.missed):
        print(f"    注意，这里不包括新{unit}（要包括，就加上 extend）: {place}")
    for place in dict.fromkeys(shift.broken):
        print(f"    注意，这里用到了删掉的内容，现在是 #REF!: {place}")


def main(source, target, plan_path):
    with open(plan_path, "rb") as file:
        plan = json.loads(file.read().decode("utf-8-sig"))
    workbook = Workbook(source)
    for number, change in enumerate(plan if isinstance(plan, list) else [plan], 1):
        if not isinstance(change, dict) or "sheet" not in change or not {"insert", "delete", "set"} & change.keys():
            sys.exit(f"第 {number} 项改动应有 sheet，以及 insert、delete 或 set")
        if "insert" in change or "delete" in change:
            shift_lines(workbook, number, change)
        for reference, value in change.get("set", {}).items():
            workbook.set_cell(change["sheet"], reference, value)
            print(f"{change['sheet']}!{reference} = {value}")
            if (
                isinstance(value, str)
                and (is_number(value) or DATE.match(value))
                and workbook.is_odd_text(change["sheet"], reference)
            ):
                print("    注意，这一格存成了文本，不参加计算。数字不加引号；日期要填在日期格式的单元格里")

    workbook.forget_results()
    workbook.calculate_when_opened()
    calculated = calculate(workbook, os.path.splitext(target)[1])
    errors, old_errors, missing = workbook.take_results(calculated) if calculated else ([], [], 0)
    charts = update_charts(workbook)
    workbook.save(target)
    if not calculated:
        print("没有 LibreOffice，公式的结果要到用户打开文件时才算出来；请自己核对关键的数")
    if missing:
        print(f"{missing} 个公式的结果要到用户打开文件时才算出来")
    if charts:
        print(f"{charts} 个图表要到用户打开文件时才更新")
    if any(part.startswith("xl/pivotTables/") for part in workbook.parts):
        print("数据透视表里还是原来的数字，请用户在 Excel 里点“全部刷新”")
    if old_errors:
        print(f"原来就有的错误值 {len(old_errors)} 个: {'、'.join(old_errors[:20])}")
    if errors:
        sys.exit(f"新出现的错误值 {len(errors)} 个: {'、'.join(errors[:20])}")


def calculate(workbook, extension):
    usual = ("C:/Program Files/LibreOffice/program/soffice.exe", "/Applications/LibreOffice.app/Contents/MacOS/soffice")
    program = shutil.which("soffice") or next(filter(os.path.exists, usual), None)
    if not program:
        return None
    folder = tempfile.mkdtemp()
    try:
        path, profile = Path(folder, f"book{extension}"), Path(folder, "profile").as_uri()
        workbook.save(str(path), is_for_calculating=True)
        command = [program, f"-env:UserInstallation={profile}", "--headless", "--convert-to", "xlsx", "--outdir"]
        subprocess.run([*command, Path(folder, "out"), path], capture_output=True, timeout=180, check=True)
        return Workbook(str(Path(folder, "out", "book.xlsx")))
    except (subprocess.SubprocessError, OSError):
        return None
    finally:
        shutil.rmtree(folder, ignore_errors=True)


if __name__ == "__main__":
    run(main, __doc__, 3)
