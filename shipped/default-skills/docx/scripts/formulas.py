"""把 Word 文档里写成 $…$ 的公式换成 Word 自己的公式，其余内容不变。需要 Python 3 和 pandoc。

用法: python formulas.py 原文件.docx 新文件.docx
$$…$$ 单独成行，$…$ 留在句子里。单独的 $（例如价格）不动；换不了的公式保持原样，并列出来。
"""

import io
import re
import shutil
import subprocess
import sys
import zipfile
from html import unescape

from word_package import read_parts, run, write_parts

MATH = 'xmlns:m="http://schemas.openxmlformats.org/officeDocument/2006/math"'
PARTS = re.compile(r"word/(document|footnotes|endnotes)\.xml")
RUN = re.compile(r"<w:r(?: [^>]*)?>(<w:rPr>(?:(?!</w:r>).)*?</w:rPr>)?<w:t(?: [^>]*)?>([^<]*\$[^<]*)</w:t></w:r>", re.S)
# 两个价格之间夹着中文，不是公式。
FORMULA = re.compile(r"\$\$([^$]+)\$\$|(?<![\w\\$])\$(?![\s$]|\d[^$]*[、-鿿，；])([^$]*[^\s$])\$(?![\w$])", re.ASCII)


def find_pandoc():
    """系统里的，或者 pypandoc-binary 带来的。"""
    try:
        return shutil.which("pandoc") or __import__("pypandoc").get_pandoc_path()
    except (ImportError, OSError):
        sys.exit(
            "没有找到 pandoc，公式没有转换。请用户安装它，"
            "或在会话目录的虚拟环境里 pip install pypandoc-binary，再用那里的 python 运行"
        )


def converted(formulas):
    """每个公式在 Word 里的写法；没有的就是 pandoc 不认识。"""
    text = "\n\n".join(f"${formula}$" for formula in formulas)
    command = [find_pandoc(), "-f", "markdown", "-t", "docx", "-o", "-"]
    made = subprocess.run(command, input=text.encode(), capture_output=True)
    if made.returncode:
        sys.exit(f"pandoc 出错: {made.stderr.decode(errors='replace').strip()}")
    with zipfile.ZipFile(io.BytesIO(made.stdout)) as package:
        body = package.read("word/document.xml").decode()
    paragraphs = re.findall(r"<w:p>.*?</w:p>", body, re.S)
    found = [re.search(r"<m:oMath>.*</m:oMath>", paragraph, re.S) for paragraph in paragraphs]
    return {formula: one[0] for formula, one in zip(formulas, found) if one}


def main(source, target):
    parts = read_parts(source)
    texts = {name: data.decode("utf-8") for name, data in parts.items() if PARTS.fullmatch(name)}
    written = [match for text in texts.values() for one in RUN.finditer(text) for match in FORMULA.finditer(unescape(one[2]))]
    formulas = list(dict.fromkeys((match[1] or match[2]).strip() for match in written))
    known = converted(formulas) if formulas else {}

    def with_formulas(one):
        look, text = one[1] or "", one[2]
        begin, end = f'<w:r>{look}<w:t xml:space="preserve">', "</w:t></w:r>"

        def replace(match):
            formula = known.get(unescape(match[1] or match[2]).strip())
            if not formula:
                return match[0]
            formula = formula.replace("<m:oMath>", f"<m:oMath {MATH}>", 1)
            if match[1]:
                formula = f"<m:oMathPara {MATH}>{formula}</m:oMathPara>"
            return end + formula + begin

        return (begin + FORMULA.sub(replace, text) + end).replace(begin + end, "")

    for name, text in texts.items():
        parts[name] = RUN.sub(with_formulas, text).encode("utf-8")
    write_parts(parts, target)
    print(f"换成 Word 公式: {len(known)} 种")
    missing = [formula for formula in formulas if formula not in known]
    for formula in missing:
        print(f"没有转换: ${formula}$")
    sys.exit(1 if missing else 0)


if __name__ == "__main__":
    run(main, __doc__, 2, 2)
