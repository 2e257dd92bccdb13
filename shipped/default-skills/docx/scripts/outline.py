"""列出 Word 文档的结构：段落（序号、样式、文字）、表格、图片、页眉页脚，以及修订和批注。只需要 Python 3。

段落和表格的序号与 python-docx 的 document.paragraphs、document.tables 相同；内容控件里的没有序号。
没有定下来的修改写成 [删除: 30][新增: 60]。

用法: python outline.py 文件.docx [每段最多显示的字数，默认 60]
"""

import posixpath
import re
from xml.etree import ElementTree

from word_package import read_parts, run

RELATIONSHIP_ID = "{http://schemas.openxmlformats.org/officeDocument/2006/relationships}id"


def kind(element):
    """名称不带命名空间：WPS 和严格格式的文件用的是别的命名空间。"""
    return element.tag.rpartition("}")[2] if isinstance(element.tag, str) else ""


def value(element, name="val"):
    return next((found for key, found in element.attrib.items() if key.rpartition("}")[2] == name), None)


def child(element, *path):
    for name in path:
        element = next((inner for inner in element if kind(inner) == name), None) if element is not None else None
    return element


def inside(element, *path):
    found = child(element, *path)
    return [] if found is None else list(found)


def text_of(element):
    """一段里的文字。嵌在里面的文本框自成段落，不算在内。"""
    found = []
    for inner in element:
        name = kind(inner)
        if name in ("t", "delText"):
            found.append(inner.text or "")
        elif name in ("tab", "br", "cr"):
            found.append(" ")
        elif name in ("ins", "moveTo", "del", "moveFrom"):
            text = text_of(inner)
            found.append(text and f"[{'新增' if name in ('ins', 'moveTo') else '删除'}: {text}]")
        elif name == "commentReference":
            found.append(f"[批注 {value(inner, 'id')}]")
        elif name not in ("pPr", "rPr", "sdtPr", "drawing", "pict", "object", "AlternateContent", "rt"):
            found.append(text_of(inner))
    return "".join(found)


def paragraphs_in(element):
    return " ".join(filter(None, (text_of(inner).strip() for inner in element.iter() if kind(inner) == "p")))


def read_xml(parts, name):
    return ElementTree.fromstring(parts[name]) if name in parts else ElementTree.Element("empty")


def main(path, width="60"):
    width = int(width) if width.isdigit() else 60
    parts = read_parts(path)
    body = child(read_xml(parts, "word/document.xml"), "body")
    styles, default_style = {}, ""
    for style in read_xml(parts, "word/styles.xml"):
        if kind(style) == "style" and value(style, "type") == "paragraph":
            name = child(style, "name")
            styles[value(style, "styleId")] = "" if name is None else value(name)
            if value(style, "default") in ("1", "true"):
                default_style = value(style, "styleId")
    counts = {"p": 0, "tbl": 0}

    def show(blocks, is_in_control):
        for block in blocks:
            name = kind(block)
            if name == "sdt":
                show(inside(block, "sdtContent"), True)
            elif name in ("ins", "del", "moveFrom", "moveTo", "customXml"):
                show(block, True)
            elif name in counts:
                number = "控件" if is_in_control else counts[name]
                counts[name] += not is_in_control
                (show_table if name == "tbl" else show_paragraph)(block, number)

    def show_table(table, number):
        rows = [row for row in table.iter() if kind(row) == "tr"]
        header = " | ".join(paragraphs_in(cell) for cell in rows[0].iter() if kind(cell) == "tc") if rows else ""
        columns = len(inside(table, "tblGrid"))
        print(f"[表格 {number}] {len(rows)} 行 × {columns} 列: {header[:width]}")

    def show_paragraph(paragraph, number):
        kinds = [kind(inner) for inner in paragraph.iter()]
        # 图形存了两份，第二份给旧版 Word 看。
        images = kinds.count("drawing") or kinds.count("pict")
        text = text_of(paragraph).strip()
        boxes = [paragraphs_in(inner) for inner in paragraph.iter() if kind(inner) == "txbxContent"]
        if text or images:
            style = child(paragraph, "pPr", "pStyle")
            style_name = styles.get(default_style if style is None else value(style), "")
            note = f"（图片或图形 {images}）" if images else ""
            print(f"{number:>4} {style_name}: {text[:width]}{'…' if len(text) > width else ''}{note}")
        for box in dict.fromkeys(filter(None, boxes)):
            print(f"     文本框: {box[:width]}{'…' if len(box) > width else ''}")

    show(body, False)
    print("---")
    relations = {
        value(relation, "Id"): posixpath.normpath(posixpath.join("word", value(relation, "Target")))
        for relation in read_xml(parts, "word/_rels/document.xml.rels")
    }
    for number, section in enumerate((inner for inner in body.iter() if kind(inner) == "sectPr"), 1):
        size = child(section, "pgSz")
        page = "" if size is None else "×".join(f"{int(value(size, side)) / 567:.1f}" for side in "wh") + " 厘米"
        print(f"第 {number} 节: {page}")
        for inner in section:
            if kind(inner) in ("headerReference", "footerReference"):
                text = paragraphs_in(read_xml(parts, relations.get(inner.get(RELATIONSHIP_ID), "")))
                which = {"first": "（首页）", "even": "（偶数页）"}.get(value(inner, "type"), "")
                if text:
                    print(f"    {'页眉' if kind(inner) == 'headerReference' else '页脚'}{which}“{text}”")

    notes = [text for text in map(paragraphs_in, read_xml(parts, "word/footnotes.xml")) if text]
    for text in notes:
        print(f"脚注: {text[:width]}")
    revisions = sum(kind(inner) in ("ins", "del", "moveFrom", "moveTo") for inner in body.iter())
    comments = [comment for comment in read_xml(parts, "word/comments.xml") if kind(comment) == "comment"]
    codes = [inner.text for inner in body.iter() if kind(inner) == "instrText"]
    codes += [value(inner, "instr") for inner in body.iter() if kind(inner) == "fldSimple"]
    fields = sorted({re.sub(r"\s+", " ", code).strip() for code in codes if code and code.strip()})
    print(f"修订 {revisions} 处，批注 {len(comments)} 条，域: {'、'.join(fields) or '无'}")
    for comment in comments:
        print(f"    批注 {value(comment, 'id')}（{value(comment, 'author')}）: {paragraphs_in(comment)}")


if __name__ == "__main__":
    run(main, __doc__, 1, 2)
