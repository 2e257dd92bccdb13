"""替换 Word 文档里的文字，其余内容一个字节都不变。正文、表格、文本框、页眉、页脚、脚注和尾注都会处理。只需要 Python 3。

同一个词常被 Word 拆成几段存放，直接逐段替换会漏掉；这里按整段匹配，相同的开头和结尾不动，换上的文字沿用第一个换掉的字的格式。
所有的项都在原文里查找，换上去的文字不会再被替换：可以同时把 2023 换成 2024、把 2024 换成 2025。

用法: python replace_text.py 原文件.docx 新文件.docx 替换表.json [修订人]
替换表: {"{{甲方}}": "某某科技有限公司", "2023": "2024"}
写了修订人时，每一处都留下修订痕迹，对方可以在 Word 里逐条接受或拒绝。
每一处都会列出来，请逐处确认；有任何一项没有找到时，退出码为 1，并列出这些项。
"""

import itertools
import json
import re
import sys
from datetime import datetime
from difflib import SequenceMatcher
from random import randrange
from xml.parsers import expat
from xml.sax.saxutils import escape, quoteattr

from word_package import read_parts, run, write_parts

TEXT_PARTS = re.compile(r"word/(document|header|footer|footnotes|endnotes)\d*\.xml")
# 内容控件可以和这些地方的一个值绑定；Word 打开文件时以那里的值为准。
BOUND_PARTS = re.compile(r"customXml/item\d+\.xml|docProps/\w+\.xml")
WORD = re.compile(r"[0-9A-Za-z.,%]+|.", re.S)
MOST_PLACES = 30
ELSEWHERE = {"批注": "word/comments", "图表": "word/charts/", "SmartArt 图形": "word/diagrams/"}


# 段落里不是文字、但占一个位置的东西，匹配不会越过它们。
BETWEEN = ("w:tab", "w:br", "w:cr", "w:noBreakHyphen", "w:softHyphen", "w:sym", "w:ptab")


class Piece:
    """一个 w:t 元素，以及它所在的那一截文字的格式；或者文字中间的制表符和换行（没有位置）。"""

    def __init__(self, start=None, is_copy=False, form=b"", proposal=b""):
        self.start, self.end, self.is_copy = start, start, is_copy
        self.form, self.proposal = form, proposal
        self.text = "" if start is not None else "\0"
        # 从前到后：从哪里到哪里，换成什么。
        self.edits = []

    def segments(self):
        """没有变的文字、去掉的文字、换上的文字，轮流出现。"""
        position = 0
        for begin, end, new in self.edits:
            yield self.text[position:begin], self.text[begin:end], new
            position = end
        yield self.text[position:], "", ""

    def new_text(self):
        return "".join(kept + new for kept, _, new in self.segments())


class Control:
    """一个内容控件。它可以和别处的数据绑定，也可以还显示着“单击此处输入文字”。"""

    def __init__(self):
        self.is_bound, self.pieces, self.hints = False, [], []


def read_pieces(data):
    """每个段落的文字，以及每个内容控件的文字。文本框在段落里面，自成段落。"""
    paragraphs, controls, open_paragraphs, open_controls, names = [], [], [], [], []
    removed = copies = 0
    piece = proposal = None
    form, form_start = b"", 0
    parser = expat.ParserCreate()
    parser.buffer_text = True

    def element_end():
        return data.index(b">", parser.CurrentByteIndex) + 1

    def start(name, attributes):
        nonlocal removed, copies, piece, proposal, form, form_start
        parent = names[-1] if names else ""
        names.append(name)
        removed += name in ("w:del", "w:moveFrom")
        copies += name == "mc:Fallback"
        if name == "w:p":
            open_paragraphs.append([])
        elif name == "w:r":
            form = b""
            proposal = proposal if parent == "w:ins" else b""
        elif name == "w:ins":
            proposal = data[parser.CurrentByteIndex : element_end()]
        elif name == "w:rPr" and parent == "w:r":
            form_start = parser.CurrentByteIndex
        elif name == "w:sdt":
            open_controls.append(Control())
        elif name == "w:dataBinding" and open_controls:
            open_controls[-1].is_bound = True
        elif name == "w:showingPlcHdr" or (name == "w:rStyle" and open_controls and open_controls[-1].hints):
            open_controls[-1].hints.append([parser.CurrentByteIndex, element_end()])
        elif name == "w:t" and open_paragraphs and not removed:
            piece = Piece(parser.CurrentByteIndex, copies > 0, form, proposal)
            open_paragraphs[-1].append(piece)
            for control in open_controls:
                control.pieces.append(piece)
        elif name in BETWEEN and open_paragraphs:
            open_paragraphs[-1].append(Piece())

    def text(content):
        if piece:
            piece.text += content

    def end(name):
        nonlocal removed, copies, piece, form
        names.pop()
        removed -= name in ("w:del", "w:moveFrom")
        copies -= name == "mc:Fallback"
        if name == "w:t" and piece:
            piece.end = element_end()
            piece = None
        elif name == "w:rPr" and names[-1] == "w:r":
            form = data[form_start : element_end()]
        elif name == "w:p":
            paragraphs.append(open_paragraphs.pop())
        elif name == "w:sdt":
            controls.append(open_controls.pop())

    parser.StartElementHandler, parser.CharacterDataHandler, parser.EndElementHandler = start, text, end
    parser.Parse(data, True)
    return paragraphs, controls


def differences(old, new):
    """真正不同的地方：从哪里到哪里，换成什么。其余文字不动，格式就不会变。数字和英文单词不从中间拆开。"""
    first, second = WORD.findall(old), WORD.findall(new)
    found, old_end, new_end = [], 0, 0
    blocks = SequenceMatcher(None, first, second, autojunk=False).get_matching_blocks()
    for start, new_start, length in blocks:
        is_edge = start == new_start == 0 or start + length == len(first) and new_start + length == len(second)
        # 中间只有一两个字相同，多半是碰巧。
        if length < 3 and not is_edge:
            continue
        if start > old_end or new_start > new_end:
            begin = len("".join(first[:old_end]))
            found.append((begin, begin + len("".join(first[old_end:start])), "".join(second[new_end:new_start])))
        old_end, new_end = start + length, new_start + length
    return found


def edit(pieces, start, stop, new, is_proposal):
    touched, position = [], 0
    for piece in pieces:
        length = len(piece.text)
        begin, end = max(start - position, 0), min(stop - position, length)
        # 只加字时没有要去掉的，加在前一个字的后面。
        if begin < end or (start == stop and not touched and start <= position + length and piece.start is not None):
            touched.append((piece, begin, end))
        position += length
    # 新的文字沿用第一个换掉的字的格式；有修订痕迹时，先划掉旧的，再写新的。
    heir = touched[-1 if is_proposal else 0][0]
    for piece, begin, end in touched:
        piece.edits.append((begin, end, new if piece is heir else ""))


def replace_in(pieces, pattern, replacements, places, is_proposal):
    text = "".join(piece.text for piece in pieces)
    for match in pattern.finditer(text):
        old = match[0]
        for begin, end, new in differences(old, replacements[old]):
            edit(pieces, match.start() + begin, match.start() + end, new, is_proposal)
        position, is_counted = 0, False
        for piece in pieces:
            # 文本框存了两份，第二份给旧版 Word 看。
            is_counted = is_counted or (position <= match.start() < position + len(piece.text) and not piece.is_copy)
            position += len(piece.text)
        if is_counted:
            around = text[max(match.start() - 12, 0) : match.start()], text[match.end() : match.end() + 12]
            places[old].append(f"{around[0]}【{old}】{around[1]}".replace("\0", " "))


def as_xml(text, tag="w:t"):
    text = escape(re.sub(r"[\x00-\x08\x0b\x0c\x0e-\x1f]", "", text))
    for character, element in (("\n", "<w:br/>"), ("\t", "<w:tab/>")):
        text = text.replace(character, f'</{tag}>{element}<{tag} xml:space="preserve">')
    return f'<{tag} xml:space="preserve">{text}</{tag}>'.encode()


def as_proposal(piece, marks):
    """去掉的和换上的文字各成一截，标明是谁改的。别人提议加上的文字里，也能看出哪些是新改的。"""
    found = []
    for kept, old, new in piece.segments():
        found.append(as_xml(kept) if kept else b"")
        if not old and not new:
            continue
        found.append(b"</w:r>")
        if old:
            found.append(b"<w:del %s><w:r>%s%s</w:r></w:del>" % (next(marks), piece.form, as_xml(old, "w:delText")))
        if new:
            proposal = b"<w:ins %s><w:r>%s%s</w:r></w:ins>" % (next(marks), piece.form, as_xml(new))
            found.append(b"</w:ins>%s%s" % (proposal, piece.proposal) if piece.proposal else proposal)
        found.append(b"<w:r>" + piece.form)
    return b"".join(found)


def main(source, target, table, author=""):
    with open(table, "rb") as file:
        replacements = json.loads(file.read())
    if not isinstance(replacements, dict) or not replacements or "" in replacements:
        sys.exit('替换表应当是 {"原文": "新文字"} 这样的 JSON，原文不能为空')
    replacements = {old: str(new) for old, new in replacements.items()}
    parts = read_parts(source)
    places = {old: [] for old in replacements}
    # 长的在前，避免“甲方”先换掉“甲方代表”的一半。
    pattern = re.compile("|".join(re.escape(old) for old in sorted(replacements, key=len, reverse=True)))
    bound = {}
    now = datetime.now().strftime("%Y-%m-%dT%H:%M:%SZ")
    marks = (
        f'w:id="{number}" w:author={quoteattr(author)} w:date="{now}"'.encode()
        for number in itertools.count(randrange(10**6, 10**9))
    )
    for name in filter(TEXT_PARTS.fullmatch, parts):
        data = parts[name]
        paragraphs, controls = read_pieces(data)
        for pieces in paragraphs:
            replace_in(pieces, pattern, replacements, places, bool(author))
        changed = [piece for pieces in paragraphs for piece in pieces if piece.edits]
        changes = [
            (piece.start, piece.end, as_proposal(piece, marks) if author else as_xml(piece.new_text()))
            for piece in changed
        ]
        for control in controls:
            if any(piece.edits for piece in control.pieces):
                # 填好了的控件，不再是灰色的提示。
                changes += [(start, end, b"") for start, end in control.hints]
                if control.is_bound:
                    old = "".join(piece.text for piece in control.pieces)
                    bound[old] = "".join(piece.new_text() for piece in control.pieces)
        written, position = [], 0
        for start, end, new in sorted(set(changes)):
            written += data[position:start], new
            position = end
        parts[name] = b"".join([*written, data[position:]])
    for name in filter(BOUND_PARTS.fullmatch, parts):
        for old, new in bound.items():
            parts[name] = parts[name].replace(f">{escape(old)}<".encode(), f">{escape(new)}<".encode())
    write_parts(parts, target)

    for old, found in places.items():
        print(f"{len(found):>4} 处  {old} → {replacements[old]}")
        print("".join(f"         {place}\n" for place in found[:MOST_PLACES]), end="")
        for kind, place in ELSEWHERE.items():
            words = (re.sub(b"<[^>]*>", b"", data) for name, data in parts.items() if name.startswith(place))
            if any(escape(old).encode() in text for text in words):
                print(f"         {kind}里也有，没有改动")
    missing = [old for old, found in places.items() if not found]
    if missing:
        print("没有找到: " + "、".join(missing))
        sys.exit(1)


if __name__ == "__main__":
    run(main, __doc__, 3, 4)
