"""修改现有的 Excel 文件：插入行、填写单元格。其余原样保留，包括图片、印章、下拉列表和宏。只需要 Python 3。

插入行时，所有工作表的公式、合并单元格、隐藏行、批注、图表和名称都跟着移动，和在 Excel 里插入一样。

用法: python edit_workbook.py 原文件.xlsx 新文件.xlsx 改动.json
改动按顺序执行，行号以前面的改动做完之后为准:

[
  {"sheet": "明细", "insert": 5, "rows": 1},
  {"sheet": "明细", "set": {"A5": "2024-03-08", "B5": "打印纸", "C5": 980.5, "D5": 4, "E5": "=C5*D5"}}
]

新行插在第 insert 行之前，格式沿用上一行；加上 "like": 6 则沿用插入前的第 6 行。
填写时 null 表示清空；日期格式的单元格里，"2024-03-08" 会存成真正的日期。
有 LibreOffice 时用它算出公式的结果，算出错误值时退出码为 1。
"""

import json
import os
import shutil
import subprocess
import sys
import tempfile
import zipfile
from pathlib import Path

from workbook import Workbook


def main(source, target, plan_path):
    with open(plan_path, "rb") as file:
        plan = json.loads(file.read())
    workbook = Workbook(source)
    for number, change in enumerate(plan, 1):
        if not isinstance(change, dict) or "sheet" not in change or not {"insert", "set"} & change.keys():
            sys.exit(f"第 {number} 项改动应有 sheet，以及 insert 或 set")
        name = change["sheet"]
        if "insert" in change:
            at, count = change["insert"], change.get("rows", 1)
            if not (isinstance(at, int) and isinstance(count, int) and at > 0 and count > 0):
                sys.exit(f"第 {number} 项改动的 insert 和 rows 应是大于 0 的整数")
            missed = workbook.insert_rows(name, at, count, change.get("like"))
            print(f"{name}: 在第 {at} 行之前插入了 {count} 行")
            for place in missed:
                print(f"    注意，这里到第 {at - 1} 行为止，不包括新行: {place}")
        for reference, value in change.get("set", {}).items():
            workbook.set_cell(name, reference, value)
            print(f"{name}!{reference} = {value}")

    workbook.forget_results()
    workbook.calculate_when_opened()
    workbook.save(target)
    calculated = calculate(target)
    if not calculated:
        print("没有 LibreOffice，公式的结果要到用户打开文件时才算出来；请自己核对关键的数")
        return
    errors, missing = workbook.take_results(calculated)
    workbook.save(target)
    if missing:
        print(f"{missing} 个公式的结果要到用户打开文件时才算出来")
    if errors:
        sys.exit(f"错误值 {len(errors)} 个: {'、'.join(errors[:20])}")


def calculate(path):
    usual = ("C:/Program Files/LibreOffice/program/soffice.exe", "/Applications/LibreOffice.app/Contents/MacOS/soffice")
    program = shutil.which("soffice") or next(filter(os.path.exists, usual), None)
    if not program:
        return None
    with tempfile.TemporaryDirectory(ignore_cleanup_errors=True) as folder:
        profile = Path(folder, "profile").as_uri()
        command = [program, f"-env:UserInstallation={profile}", "--headless", "--convert-to", "xlsx", "--outdir", folder]
        try:
            subprocess.run([*command, path], capture_output=True, timeout=180, check=True)
            return Workbook(str(Path(folder, Path(path).stem + ".xlsx")))
        except (subprocess.SubprocessError, OSError):
            return None


if __name__ == "__main__":
    sys.stdout.reconfigure(errors="replace")
    if len(sys.argv) != 4:
        sys.exit(__doc__)
    try:
        main(*sys.argv[1:])
    except FileNotFoundError as error:
        sys.exit(f"找不到文件: {error.filename}")
    except OSError as error:
        sys.exit(f"无法读写 {error.filename}：可能正在 Excel 或 WPS 里打开，关闭后再试")
    except json.JSONDecodeError as error:
        sys.exit(f"JSON 写法有误，第 {error.lineno} 行第 {error.colno} 个字附近")
    except zipfile.BadZipFile:
        sys.exit(f"{sys.argv[1]} 已损坏，或不是 .xlsx、.xlsm、.xltx、.xltm 文件")
