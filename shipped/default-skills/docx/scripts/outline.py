"""列出 Word 文档的结构：段落（序号、样式、文字）、表格、图片、页眉页脚，以及修订和批注。

用法: python outline.py 文件.docx [每段最多显示的字数，默认 60]
"""

import sys

try:
    from docx import Document
    from docx.oxml.ns import qn
    from docx.table import Table
    from docx.text.paragraph import Paragraph
except ModuleNotFoundError:
    sys.exit("缺少 python-docx。先安装它再运行：python -m pip install python-docx（装在会话目录的虚拟环境里，不动系统环境）")


def main(path, width=60):
    document = Document(path)
    paragraphs = tables = 0
    for block in document.iter_inner_content():
        if isinstance(block, Table):
            header = " | ".join(cell.text.strip() for cell in block.rows[0].cells) if block.rows else ""
            print(f"[表格 {tables}] {len(block.rows)} 行 × {len(block.columns)} 列: {header[:width]}")
            tables += 1
        elif isinstance(block, Paragraph):
            images = len(list(block._p.iter(qn("w:drawing"), qn("w:pict"))))
            text = block.text.strip()
            if text or images:
                note = f"（图片 {images}）" if images else ""
                print(f"{paragraphs:>4} {block.style.name}: {text[:width]}{'…' if len(text) > width else ''}{note}")
            paragraphs += 1

    print("---")
    for number, section in enumerate(document.sections, 1):
        page = f"{section.page_width.cm:.1f}×{section.page_height.cm:.1f} 厘米"
        header = "".join(paragraph.text for paragraph in section.header.paragraphs).strip()
        footer = "".join(paragraph.text for paragraph in section.footer.paragraphs).strip()
        print(f"第 {number} 节: {page}，页眉“{header}”，页脚“{footer}”")
    body = document.element.body
    revisions = len(list(body.iter(qn("w:ins"), qn("w:del"))))
    comments = len(list(body.iter(qn("w:commentReference"))))
    fields = [field.text.strip() for field in body.iter(qn("w:instrText")) if field.text and field.text.strip()]
    print(f"修订 {revisions} 处，批注 {comments} 条，域: {'、'.join(sorted(set(fields))) or '无'}")


if __name__ == "__main__":
    if len(sys.argv) < 2:
        sys.exit(__doc__)
    main(sys.argv[1], *(int(argument) for argument in sys.argv[2:3]))
