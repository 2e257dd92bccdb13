"""替换 Word 文档里的文字，保留原来的格式。正文、表格、文本框、页眉和页脚都会处理。

同一个词常被 Word 拆成几段存放，直接逐段替换会漏掉；这里按整段匹配，结果沿用第一个字的格式。

用法: python replace_text.py 原文件.docx 新文件.docx 替换表.json
替换表: {"{{甲方}}": "某某科技有限公司", "2023": "2024"}
有任何一项没有找到时，退出码为 1，并列出这些项。
"""

import json
import sys

try:
    from docx import Document
    from docx.oxml.ns import qn
except ModuleNotFoundError:
    sys.exit("缺少 python-docx。先安装它再运行：python -m pip install python-docx（装在会话目录的虚拟环境里，不动系统环境）")


def pieces_of(paragraph):
    """段落自己的文字节点，不含嵌在其中的文本框。"""
    for node in paragraph.iter(qn("w:t")):
        owner = node.getparent()
        while owner.tag != qn("w:p"):
            owner = owner.getparent()
        if owner is paragraph:
            yield node


def replace_in(paragraph, old, new):
    count = start = 0
    while True:
        pieces = list(pieces_of(paragraph))
        text = "".join(piece.text or "" for piece in pieces)
        start = text.find(old, start)
        if start < 0:
            return count
        position, inserted = 0, False
        for piece in pieces:
            content = piece.text or ""
            begin, end = max(start - position, 0), min(start + len(old) - position, len(content))
            if begin < end:
                piece.text = content[:begin] + ("" if inserted else new) + content[end:]
                piece.set(qn("xml:space"), "preserve")
                inserted = True
            position += len(content)
        start += len(new)
        count += 1


def roots_of(document):
    yield document.element.body
    for part in document.part.package.iter_parts():
        if part.partname.startswith(("/word/header", "/word/footer")):
            yield part.element


def main(source, target, table):
    with open(table, encoding="utf-8") as file:
        replacements = json.load(file)
    document = Document(source)
    counts = dict.fromkeys(replacements, 0)
    for root in roots_of(document):
        for paragraph in root.iter(qn("w:p")):
            # 长的先换，避免“甲方”先换掉“甲方代表”的一半。
            for old in sorted(replacements, key=len, reverse=True):
                counts[old] += replace_in(paragraph, old, str(replacements[old]))
    document.save(target)
    for old, count in counts.items():
        print(f"{count:>4} 处  {old} → {replacements[old]}")
    missing = [old for old, count in counts.items() if count == 0]
    if missing:
        print("没有找到: " + "、".join(missing))
        sys.exit(1)


if __name__ == "__main__":
    if len(sys.argv) < 4:
        sys.exit(__doc__)
    main(*sys.argv[1:4])
