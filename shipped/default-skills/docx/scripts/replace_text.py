"""替换 Word 文档里的文字，其余内容一个字节都不变。正文、表格、文本框、页眉、页脚、脚注和尾注都会处理。只需要 Python 3。

同一个词常被 Word 拆成几段存放，直接逐段替换会漏掉；这里按整段匹配，结果沿用第一个字的格式。
所有的项都在原文里查找，换上去的文字不会再被替换：可以同时把 2023 换成 2024、把 2024 换成 2025。

用法: python replace_text.py 原文件.docx 新文件.docx 替换表.json
替换表: {"{{甲方}}": "某某科技有限公司", "2023": "2024"}
有任何一项没有找到时，退出码为 1，并列出这些项。
"""

import json
import re
import sys
from xml.parsers import expat
from xml.sax.saxutils import escape

from word_package import read_parts, run, write_parts

TEXT_PARTS = re.compile(r"word/(document|header|footer|footnotes|endnotes)\d*\.xml")
# 内容控件可以和这些地方的一个值绑定；Word 打开文件时以那里的值为准。
BOUND_PARTS = re.compile(r"customXml/item\d+\.xml|docProps/\w+\.xml")
ELSEWHERE = {"批注": "word/comments", "图表": "word/charts/", "SmartArt 图形": "word/diagrams/"}


class Piece:
    """一个 w:t 元素，或者文字中间的制表符和换行（没有位置，匹配不会越过它）。"""

    def __init__(self, start=None, is_copy=False):
        self.start, self.end, self.is_copy = start, start, is_copy
        self.text = "" if start is not None else "\0"
        self.new = None


def read_pieces(data):
    """每个段落的文字，以及每个绑定了数据的内容控件的文字。文本框在段落里面，自成段落。"""
    paragraphs, controls, open_paragraphs, open_controls = [], [], [], []
    removed = copies = 0
    piece = None
    parser = expat.ParserCreate()
    parser.buffer_text = True

    def start(name, _):
        nonlocal removed, copies, piece
        removed += name in ("w:del", "w:moveFrom")
        copies += name == "mc:Fallback"
        if name == "w:p":
            open_paragraphs.append([])
        elif name == "w:sdt":
            open_controls.append([False, []])
        elif name == "w:dataBinding" and open_controls:
            open_controls[-1][0] = True
        elif name == "w:t" and open_paragraphs and not removed:
            piece = Piece(parser.CurrentByteIndex, copies > 0)
            open_paragraphs[-1].append(piece)
            for _, pieces in open_controls:
                pieces.append(piece)
        elif name in ("w:tab", "w:br", "w:cr") and open_paragraphs:
            open_paragraphs[-1].append(Piece())

    def text(content):
        if piece:
            piece.text += content

    def end(name):
        nonlocal removed, copies, piece
        removed -= name in ("w:del", "w:moveFrom")
        copies -= name == "mc:Fallback"
        if name == "w:t" and piece:
            piece.end = data.index(b">", parser.CurrentByteIndex) + 1
            piece = None
        elif name == "w:p":
            paragraphs.append(open_paragraphs.pop())
        elif name == "w:sdt":
            is_bound, pieces = open_controls.pop()
            if is_bound:
                controls.append(pieces)

    parser.StartElementHandler, parser.CharacterDataHandler, parser.EndElementHandler = start, text, end
    parser.Parse(data, True)
    return paragraphs, controls


def replace_in(pieces, pattern, replacements, counts):
    text = "".join(piece.text for piece in pieces)
    # 从后往前换，前面的位置才不会变。
    for match in reversed(list(pattern.finditer(text))):
        rest, position, is_counted = replacements[match[0]], 0, False
        for piece in pieces:
            begin, end = max(match.start() - position, 0), min(match.end() - position, len(piece.text))
            if begin < end:
                content = piece.text if piece.new is None else piece.new
                piece.new, rest = content[:begin] + rest + content[end:], ""
                # 文本框存了两份，第二份给旧版 Word 看。
                is_counted = is_counted or not piece.is_copy
            position += len(piece.text)
        counts[match[0]] += is_counted


def as_xml(text):
    text = escape(re.sub(r"[\x00-\x08\x0b\x0c\x0e-\x1f]", "", text))
    for character, element in (("\n", "<w:br/>"), ("\t", "<w:tab/>")):
        text = text.replace(character, f'</w:t>{element}<w:t xml:space="preserve">')
    return f'<w:t xml:space="preserve">{text}</w:t>'.encode()


def main(source, target, table):
    with open(table, "rb") as file:
        replacements = json.loads(file.read())
    if not isinstance(replacements, dict) or not replacements or "" in replacements:
        sys.exit('替换表应当是 {"原文": "新文字"} 这样的 JSON，原文不能为空')
    replacements = {old: str(new) for old, new in replacements.items()}
    parts = read_parts(source)
    counts = dict.fromkeys(replacements, 0)
    # 长的在前，避免“甲方”先换掉“甲方代表”的一半。
    pattern = re.compile("|".join(re.escape(old) for old in sorted(replacements, key=len, reverse=True)))
    bound = {}
    for name in filter(TEXT_PARTS.fullmatch, parts):
        data = parts[name]
        paragraphs, controls = read_pieces(data)
        for pieces in paragraphs:
            replace_in(pieces, pattern, replacements, counts)
        written, position = [], 0
        changed = [piece for pieces in paragraphs for piece in pieces if piece.new is not None]
        for piece in sorted(changed, key=lambda piece: piece.start):
            written += data[position : piece.start], as_xml(piece.new)
            position = piece.end
        parts[name] = b"".join([*written, data[position:]])
        for pieces in controls:
            if any(piece.new is not None for piece in pieces):
                old = "".join(piece.text for piece in pieces)
                bound[old] = "".join(piece.text if piece.new is None else piece.new for piece in pieces)
    for name in filter(BOUND_PARTS.fullmatch, parts):
        for old, new in bound.items():
            parts[name] = parts[name].replace(f">{escape(old)}<".encode(), f">{escape(new)}<".encode())
    write_parts(parts, target)

    for old, count in counts.items():
        print(f"{count:>4} 处  {old} → {replacements[old]}")
        for kind, place in ELSEWHERE.items():
            words = (re.sub(b"<[^>]*>", b"", data) for name, data in parts.items() if name.startswith(place))
            if any(escape(old).encode() in text for text in words):
                print(f"         {kind}里也有，没有改动")
    missing = [old for old, count in counts.items() if count == 0]
    if missing:
        print("没有找到: " + "、".join(missing))
        sys.exit(1)


if __name__ == "__main__":
    run(main, __doc__, 3, 3)
