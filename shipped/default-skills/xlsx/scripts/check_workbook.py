"""体检一个 Excel 文件：结构、公式、错误值、存成文本的数字，以及用 openpyxl 保存会丢失的内容。

用法: python check_workbook.py 文件.xlsx
发现错误值时退出码为 1。
"""

import re
import sys
import warnings
import zipfile
from collections import Counter

try:
    from openpyxl import load_workbook
    from openpyxl.utils import get_column_letter
except ModuleNotFoundError:
    sys.exit("缺少 openpyxl。先安装它再运行：python -m pip install openpyxl（装在会话目录的虚拟环境里，不动系统环境）")

from references import REFERENCE

DATE = re.compile(r"^\s*\d{4}([-/]\d{1,2}([-/]\d{1,2})?|年\d{1,2}月(\d{1,2}日)?)\s*$")
ERRORS = {"#DIV/0!", "#N/A", "#NAME?", "#NULL!", "#NUM!", "#REF!", "#VALUE!", "#SPILL!", "#CALC!"}


def is_number(text):
    """以 0 开头的和超过 10 位的是编号、手机号、证件号，它们本来就该是文本。"""
    digits = text.strip().lstrip("-+¥$").rstrip("%").replace(",", "")
    whole = digits.partition(".")[0]
    return re.fullmatch(r"\d+(\.\d+)?", digits) is not None and len(whole) <= 10 and (whole == "0" or whole[0] != "0")


def formulas_left_behind(sheet):
    """像 D6 =B5*C5 这样整条算着别的行的公式。多半是插入或删除行时没有跟着移动，结果是别处的数。"""
    for column in sheet.iter_cols():
        formulas = [cell for cell in column if cell.data_type == "f" and isinstance(cell.value, str)]
        shapes = Counter(re.sub(r"\d+", "", cell.value) for cell in formulas)
        for cell in formulas:
            references = [match[0] for match in REFERENCE.finditer(cell.value) if match["first"]]
            rows = {re.sub(r"^[A-Z]+", "", reference) for reference in references}
            is_repeated = shapes[re.sub(r"\d+", "", cell.value)] > 1
            if len(references) > 1 and len(rows) == 1 and rows != {str(cell.row)} and rows.pop().isdigit() and is_repeated:
                yield f"{cell.coordinate} {cell.value}"


def main(path):
    with open(path, "rb") as file:
        if file.read(2) != b"PK":
            sys.exit(f"{path} 不是 .xlsx 文件。旧的 .xls 先用 soffice --headless --convert-to xlsx 转换，或在 Excel、WPS 里另存")
    warnings.simplefilter("ignore")
    workbook = load_workbook(path)
    calculated = load_workbook(path, data_only=True)
    errors, uncalculated = [], 0
    for sheet in workbook:
        formulas, texts = 0, Counter()
        for cell in (cell for row in sheet.iter_rows() for cell in row if cell.value is not None):
            result = calculated[sheet.title][cell.coordinate].value
            if cell.data_type == "f":
                formulas += 1
                uncalculated += result is None
            elif isinstance(result, str) and (is_number(result) or DATE.match(result)):
                kind = "日期" if DATE.match(result) else "数字"
                texts[f"{kind}: {get_column_letter(cell.column)} 列"] += 1
            if isinstance(result, str) and result in ERRORS:
                errors.append(f"{sheet.title}!{cell.coordinate} {result}")

        facts = [sheet.dimensions, f"公式 {formulas}", f"合并区域 {len(sheet.merged_cells.ranges)}"]
        hidden_columns = [name for name, column in sheet.column_dimensions.items() if column.hidden]
        hidden_rows = sum(row.hidden for row in sheet.row_dimensions.values())
        if sheet.sheet_state != "visible":
            facts.append("工作表已隐藏")
        if hidden_columns:
            facts.append("隐藏列 " + "、".join(hidden_columns))
        if hidden_rows:
            facts.append(f"隐藏行 {hidden_rows}")
        if sheet.auto_filter.ref:
            facts.append(f"筛选 {sheet.auto_filter.ref}")
        print(f"[{sheet.title}] " + "，".join(facts))
        for place, count in texts.items():
            print(f"    存成文本的{place} {count} 个")
        left_behind = list(formulas_left_behind(sheet))
        if left_behind:
            print(f"    公式算的是别的行，请核对 {len(left_behind)} 个: {'；'.join(left_behind[:10])}")

    with zipfile.ZipFile(path) as package:
        names = re.findall(r'<definedName\b[^>]*\bname="(?!_xlnm)([^"]*)"', package.read("xl/workbook.xml").decode())
    if names:
        print("名称: " + "、".join(names))
    if uncalculated:
        print(f"{uncalculated} 个公式没有计算结果：文件由程序生成，还没有在 Excel 里打开保存过")
    lost = found_in(path)
    if lost:
        print("用 openpyxl 保存会丢失或变样: " + "、".join(lost))
    if errors:
        print(f"错误值 {len(errors)} 个: " + "；".join(errors[:20]))
        sys.exit(1)


def found_in(path):
    with zipfile.ZipFile(path) as package:
        names = package.namelist()
        drawings = [package.read(name) for name in names if re.match(r"xl/drawings/drawing\d+\.xml", name)]
        sheets = b"".join(package.read(name) for name in names if name.startswith("xl/worksheets/sheet"))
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
    }
    return [kind for kind, is_there in kinds.items() if is_there]


if __name__ == "__main__":
    sys.stdout.reconfigure(errors="replace")
    if len(sys.argv) < 2:
        sys.exit(__doc__)
    try:
        main(sys.argv[1])
    except FileNotFoundError as error:
        sys.exit(f"找不到文件: {error.filename}")
    except (zipfile.BadZipFile, KeyError, ValueError):
        sys.exit(f"{sys.argv[1]} 已损坏，或不是 openpyxl 能读的表格")
