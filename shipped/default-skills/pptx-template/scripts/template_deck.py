"""用现成的 PPT 模板或往期文件做新的一份：挑选页面、排序、换文字，版式和母版原样保留。只需要 Python 3。

看有什么:  python template_deck.py list 模板.pptx
生成:      python template_deck.py build 模板.pptx 新文件.pptx 计划.json

计划是新文件的每一页，page 是模板里的页码，可以重复使用；text 按形状名称给出新文字，列表表示多个段落:

[
  {"page": 1, "text": {"标题 1": "三季度复盘"}},
  {"page": 4, "text": {"标题 1": "收入超目标 8%", "内容 2": ["华东贡献一半", "新客占三成"]},
   "tables": {"表格 3": [["区域", "收入"], ["华东", "1,280"]]},
   "charts": {"图表 5": [["月度收入", "目标", "实际"], ["八月", 600, 620], ["九月", 610, 655.5]]},
   "notes": "先讲结论，再讲华东。"}
]

表格和图表按行给出，行数可以和原来不同，列数要相同。表格里 null 表示这一格保持原文。
图表的第一行是标题和各系列的名称，下面每个类目一行，null 表示没有数据。
没有提到的形状、表格和图表保持原文，生成后会列出来。原来的备注和批注不会带过来。
计划里有模板中不存在的页或形状时，什么都不生成。
"""

import errno
import json
import os
import posixpath
import re
import sys
import zipfile
import zlib
from xml.dom import minidom
from xml.parsers.expat import ExpatError

from chart_data import fault_of, read_chart, store_chart
from notes_page import add_notes

RELATIONSHIPS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships"
# 每页自己的部件；图片、版式和主题可以由多页共用。
OWN_PARTS = ("ppt/charts/", "ppt/embeddings/", "ppt/diagrams/", "ppt/drawings/", "ppt/notesSlides/")
MAIN_TYPES = {
    ".pptx": b"application/vnd.openxmlformats-officedocument.presentationml.presentation.main+xml",
    ".potx": b"application/vnd.openxmlformats-officedocument.presentationml.template.main+xml",
    ".ppsx": b"application/vnd.openxmlformats-officedocument.presentationml.slideshow.main+xml",
    ".pptm": b"application/vnd.ms-powerpoint.presentation.macroEnabled.main+xml",
    ".potm": b"application/vnd.ms-powerpoint.template.macroEnabled.main+xml",
    ".ppsm": b"application/vnd.ms-powerpoint.slideshow.macroEnabled.main+xml",
}
MOST_UNPACKED = 2**30


OTHERS = {
    "image": "图片",
    "diagramData": "SmartArt 图形",
    "package": "嵌入的表格或文档",
    "oleObject": "嵌入的对象",
    "chartEx": "瀑布图一类的新式图表",
}


def unpacked(package):
    """每个部分的内容。别有用心的文件很小，解开却能占满内存；正常的 Office 文件也不用 DOCTYPE。"""
    if sum(part.file_size for part in package.infolist()) > MOST_UNPACKED:
        sys.exit("文件解开后超过 1 GB，没有打开。它可能有害；确实需要时，请用户在 Office 里打开，压缩图片或拆开后另存")
    parts = {name: package.read(name) for name in package.namelist() if not name.endswith("/")}
    if any(b"<!DOCTYPE" in data[:1000] for name, data in parts.items() if name.endswith((".xml", ".rels"))):
        raise zipfile.BadZipFile
    return parts


class Package:
    def __init__(self, path):
        with open(path, "rb") as file:
            if file.read(4) == b"\xd0\xcf\x11\xe0":
                sys.exit(f"{path} 是旧的 .ppt 格式，或设有打开密码。请先在 PowerPoint 或 WPS 里去掉密码，另存为 .pptx")
        with zipfile.ZipFile(path) as file:
            self.parts = unpacked(file)
        if "ppt/presentation.xml" not in self.parts:
            sys.exit(f"{path} 不是 PowerPoint 文件")

    def xml(self, name):
        return minidom.parseString(self.parts[name])

    def store(self, name, document):
        self.parts[name] = document.toxml(encoding="UTF-8")

    def relations(self, name):
        """部件的关系文件，以及每个内部关系指向的部件。"""
        path = posixpath.join(posixpath.dirname(name), "_rels", posixpath.basename(name) + ".rels")
        if path not in self.parts:
            return path, None, []
        document = self.xml(path)
        found = []
        for node in document.getElementsByTagName("Relationship"):
            if node.getAttribute("TargetMode") != "External":
                target = posixpath.normpath(posixpath.join(posixpath.dirname(name), node.getAttribute("Target")))
                found.append((node, target.lstrip("/")))
        return path, document, found

    def copy(self, name, owner=""):
        """复制一个部件和它独有的部件。两页共用一个图表时，改一处会改两处。"""
        folder, base = posixpath.split(name)
        stem, extension = re.fullmatch(r"(.*?)\d*(\.\w+)", base).groups()
        number = 1
        while f"{folder}/{stem}{number}{extension}" in self.parts:
            number += 1
        new = f"{folder}/{stem}{number}{extension}"
        self.parts[new] = self.parts[name]

        types = self.xml("[Content_Types].xml")
        for override in types.getElementsByTagName("Override"):
            if override.getAttribute("PartName") == f"/{name}":
                clone = override.cloneNode(False)
                clone.setAttribute("PartName", f"/{new}")
                override.parentNode.appendChild(clone)
                self.store("[Content_Types].xml", types)
                break

        _, document, relations = self.relations(name)
        if document:
            for node, target in relations:
                if node.getAttribute("Type").endswith("/slide") and name.startswith("ppt/notesSlides/"):
                    node.setAttribute("Target", "/" + owner)
                elif target.startswith(OWN_PARTS):
                    node.setAttribute("Target", "/" + self.copy(target, new))
            self.store(f"{folder}/_rels/{stem}{number}{extension}.rels", document)
        return new

    def save(self, path):
        """只写还用得到的部件，删掉的页连同它的备注和图表一起消失。"""
        wanted = MAIN_TYPES.get(os.path.splitext(path)[1].lower())
        if not wanted:
            sys.exit(f"新文件的名称应以 {'、'.join(MAIN_TYPES)} 之一结尾: {path}")
        if "ppt/vbaProject.bin" in self.parts and b"macroEnabled" not in wanted:
            sys.exit("模板带有宏，新文件的名称请用 .pptm 结尾")
        reachable, waiting = {"[Content_Types].xml"}, [""]
        while waiting:
            rels, document, relations = self.relations(waiting.pop())
            if document:
                reachable.add(rels)
                waiting += [target for _, target in relations if target not in reachable]
                reachable.update(target for _, target in relations)
        types = self.xml("[Content_Types].xml")
        for override in types.getElementsByTagName("Override"):
            if override.getAttribute("PartName").lstrip("/") not in reachable:
                override.parentNode.removeChild(override)
        self.store("[Content_Types].xml", types)
        # 模板存成演示文稿时，文件里记的类型也要改，否则 PowerPoint 打不开。
        for known in MAIN_TYPES.values():
            self.parts["[Content_Types].xml"] = self.parts["[Content_Types].xml"].replace(known, wanted)
        path = os.path.realpath(path)
        if not os.path.isdir(os.path.dirname(path)):
            raise FileNotFoundError(errno.ENOENT, "", os.path.dirname(path))
        if os.path.exists(path) and not os.access(path, os.W_OK):
            raise PermissionError(errno.EACCES, "", path)
        # 写完整了才换上去：磁盘满了或中途停下，原来的文件还在。
        unfinished = f"{path}.{os.getpid()}.tmp"
        try:
            with zipfile.ZipFile(unfinished, "w", zipfile.ZIP_DEFLATED) as file:
                for name, data in self.parts.items():
                    if name in reachable:
                        file.writestr(name, data)
            os.replace(unfinished, path)
        finally:
            if os.path.exists(unfinished):
                os.unlink(unfinished)


def slides_of(package):
    targets = {node.getAttribute("Id"): target for node, target in package.relations("ppt/presentation.xml")[2]}
    presentation = package.xml("ppt/presentation.xml")
    return [targets[node.getAttributeNS(RELATIONSHIPS, "id")] for node in presentation.getElementsByTagName("p:sldId")]


def text_shapes(slide):
    """形状名称到它的文字部分；同名的形状从第二个起加序号。"""
    shapes = {}
    for shape in slide.getElementsByTagName("p:sp"):
        bodies = shape.getElementsByTagName("p:txBody")
        if bodies:
            name = original = shape.getElementsByTagName("p:cNvPr")[0].getAttribute("name")
            number = 2
            while name in shapes:
                name, number = f"{original} #{number}", number + 1
            shapes[name] = (shape, bodies[0])
    return shapes


def tables_of(slide):
    frames = slide.getElementsByTagName("p:graphicFrame")
    found = ((frame, frame.getElementsByTagName("a:tbl")) for frame in frames)
    return {
        frame.getElementsByTagName("p:cNvPr")[0].getAttribute("name"): tables[0] for frame, tables in found if tables
    }


def charts_of(package, slide, document):
    """图表的名称到它的部件。"""
    targets = {node.getAttribute("Id"): target for node, target in package.relations(slide)[2]}
    found = {}
    for frame in document.getElementsByTagName("p:graphicFrame"):
        for chart in frame.getElementsByTagName("c:chart"):
            name = frame.getElementsByTagName("p:cNvPr")[0].getAttribute("name")
            found[name] = targets.get(chart.getAttributeNS(RELATIONSHIPS, "id"))
    return {name: part for name, part in found.items() if part in package.parts}


def others_on(package, slide):
    """这个脚本不改的东西。它们也可能是上一期的。"""
    kinds = [node.getAttribute("Type").rsplit("/", 1)[-1] for node, _ in package.relations(slide)[2]]
    return [f"{title} {kinds.count(kind)} 个" for kind, title in OTHERS.items() if kind in kinds]


def chart_lines(package, part):
    return [" | ".join(row) for row in read_chart(package.xml(part))]


def comments_of(package, slide):
    """同事的批注。新版 PowerPoint 用另一种写法。"""
    for node, target in package.relations(slide)[2]:
        if node.getAttribute("Type").endswith("/comments"):
            document = package.xml(target)
            words = [node for tag in ("p:text", "a:t") for node in document.getElementsByTagName(tag)]
            yield from (node.firstChild.data for node in words if node.firstChild)


def rows_of(table):
    """每行的单元格。"""
    rows = [node for node in table.childNodes if node.nodeName == "a:tr"]
    return [(row, [node for node in row.childNodes if node.nodeName == "a:tc"]) for row in rows]


def words_in_row(cells):
    return " | ".join(" ".join(paragraphs_of(cell)) for cell in cells)


def notes_of(package, slide):
    """备注页的部件，以及讲稿所在的文字部分。"""
    for node, target in package.relations(slide)[2]:
        if node.getAttribute("Type").endswith("/notesSlide"):
            document = package.xml(target)
            bodies = [body for shape, body in text_shapes(document).values() if place_of(shape) in ("body", "")]
            return target, document, next(iter(bodies), None)
    return None, None, None


def place_of(shape):
    """占位符的种类，文本框没有。"""
    places = shape.getElementsByTagName("p:ph")
    return places[0].getAttribute("type") if places else ""


def paragraphs_of(body):
    return [
        "".join(node.firstChild.data for node in paragraph.getElementsByTagName("a:t") if node.firstChild)
        for paragraph in body.getElementsByTagName("a:p")
    ]


def remove_links(document, is_wanted):
    for link in ("a:hlinkClick", "a:hlinkHover", "a:hlinkMouseOver"):
        for node in list(document.getElementsByTagName(link)):
            if is_wanted(node.getAttributeNS(RELATIONSHIPS, "id")):
                node.parentNode.removeChild(node)


def set_text(body, texts):
    """每个新段落沿用原来同一位置的段落格式，文字沿用它的第一种字体格式。"""
    old = [node for node in body.childNodes if node.nodeName == "a:p"]
    for index, text in enumerate(texts):
        paragraph = old[min(index, len(old) - 1)].cloneNode(True)
        if index >= len(old):
            # 多出来的一项沿用格式，但不该也链接到上一项的那一页。
            remove_links(paragraph, lambda _: True)
        runs = [node for node in paragraph.childNodes if node.nodeName in ("a:r", "a:br", "a:fld")]
        run = next((node for node in runs if node.nodeName == "a:r"), None)
        if run is None:
            run = body.ownerDocument.createElement("a:r")
            end = next((node for node in paragraph.childNodes if node.nodeName == "a:endParaRPr"), None)
            if end is not None:
                # 空段落把字体格式记在段尾。
                run.appendChild(end.cloneNode(True)).tagName = "a:rPr"
                run.firstChild.nodeName = "a:rPr"
            run.appendChild(body.ownerDocument.createElement("a:t"))
            paragraph.insertBefore(run, end)
        for node in runs:
            if node is not run:
                paragraph.removeChild(node)
        content = run.getElementsByTagName("a:t")[0]
        for node in list(content.childNodes):
            content.removeChild(node)
        content.appendChild(body.ownerDocument.createTextNode(text))
        body.insertBefore(paragraph, old[0])
    for paragraph in old:
        body.removeChild(paragraph)


def set_table(table, values):
    """第一行和最后一行沿用原来的首行和末行，它们常是表头和合计。"""
    old = [row for row, _ in rows_of(table)]
    for index, row_values in enumerate(values):
        is_last = index > 0 and index == len(values) - 1
        pattern = len(old) - 1 if is_last else min(index, max(len(old) - 2, 0))
        row = old[pattern].cloneNode(True)
        if index >= len(old):
            for identity in [node for node in row.childNodes if node.nodeName == "a:extLst"]:
                row.removeChild(identity)
        table.insertBefore(row, old[0])
        cells = [node for node in row.childNodes if node.nodeName == "a:tc"]
        for cell, value in zip(cells, row_values):
            if value is not None:
                set_text(cell.getElementsByTagName("a:txBody")[0], str(value).split("\n"))
    for row in old:
        table.removeChild(row)


def list_slides(path):
    package = Package(path)
    for number, name in enumerate(slides_of(package), 1):
        relations = package.relations(name)[2]
        layout = next(target for node, target in relations if node.getAttribute("Type").endswith("/slideLayout"))
        layout_name = package.xml(layout).getElementsByTagName("p:cSld")[0].getAttribute("name")
        extras = others_on(package, name)
        print(f"第 {number} 页（版式“{layout_name}”{'，' if extras else ''}{'，'.join(extras)}）")
        slide = package.xml(name)
        for shape_name, (shape, body) in text_shapes(slide).items():
            if not any(paragraphs_of(body)) and not shape.getElementsByTagName("p:ph"):
                continue
            extents = shape.getElementsByTagName("a:ext")
            width = next((int(node.getAttribute("cx")) for node in extents if node.hasAttribute("cx")), 0)
            size = f"，宽 {width / 360000:.0f} 厘米" if width else ""
            print(f"    {shape_name}{size}: {' / '.join(paragraphs_of(body))[:80]}")
        for table_name, table in tables_of(slide).items():
            print(f"    表格“{table_name}”:")
            for _, cells in rows_of(table):
                print(f"        {words_in_row(cells)}")
        for chart_name, part in charts_of(package, name, slide).items():
            print(f"    图表“{chart_name}”:")
            for line in chart_lines(package, part):
                print(f"        {line}")
        for comment in comments_of(package, name):
            print(f"    批注: {comment}")
        _, _, notes = notes_of(package, name)
        if notes and any(paragraphs_of(notes)):
            print(f"    备注: {' / '.join(paragraphs_of(notes))}")


def faults_of(package, slide, entry):
    document = package.xml(slide)
    shapes, tables = text_shapes(document), tables_of(document)
    yield from (f"没有“{name}”" for name in entry.get("text", {}) if name not in shapes)
    for name, values in entry.get("tables", {}).items():
        if name not in tables:
            yield f"没有表格“{name}”"
            continue
        rows = rows_of(tables[name])
        if not values or any(len(row) != len(rows[0][1]) for row in values):
            yield f"表格“{name}”每行应有 {len(rows[0][1])} 格"
        merged = any(cell.hasAttribute("rowSpan") or cell.hasAttribute("vMerge") for _, cells in rows for cell in cells)
        if merged and len(values) != len(rows):
            yield f"表格“{name}”有跨行合并的格子，行数应和原来一样，是 {len(rows)} 行"
    charts = charts_of(package, slide, document)
    for name, values in entry.get("charts", {}).items():
        fault = fault_of(package.xml(charts[name]), values) if name in charts else "不存在"
        if fault:
            yield f"图表“{name}”{fault}"


def build(template, target, plan_path):
    with open(plan_path, "rb") as file:
        plan = json.loads(file.read())
    package = Package(template)
    originals = slides_of(package)
    faults = []
    for number, entry in enumerate(plan, 1):
        if not 1 <= entry["page"] <= len(originals):
            faults.append(f"第 {number} 项: 模板没有第 {entry['page']} 页")
            continue
        found = faults_of(package, originals[entry["page"] - 1], entry)
        faults += [f"第 {number} 项: 第 {entry['page']} 页{fault}" for fault in found]
    if faults:
        sys.exit("\n".join(faults))

    # 先复制再改，重复使用的页面才都从模板的原文开始。
    slides = []
    for entry in plan:
        original = originals[entry["page"] - 1]
        slides.append(package.copy(original) if original in slides else original)
    kept = []
    for number, (entry, name) in enumerate(zip(plan, slides), 1):
        kept += [f"    第 {number} 页 {words}" for words in fill(package, name, entry)]

    unlink_removed(package, slides)
    order_slides(package, slides)
    forget_old_look(package)
    package.save(target)
    print(f"已生成 {len(slides)} 页: {target}")
    if kept:
        print("沿用了原来的内容，逐项确认没有过期的数字、日期和名称:")
        print("\n".join(kept))
    links = list(links_between(package, slides))
    if links:
        print("链接跟着原来的页走，确认每条都通向它说的那一页:")
        print("\n".join(links))


def links_between(package, slides):
    for number, name in enumerate(slides, 1):
        targets = {node.getAttribute("Id"): target for node, target in package.relations(name)[2]}
        for link in package.xml(name).getElementsByTagName("a:hlinkClick"):
            target = targets.get(link.getAttributeNS(RELATIONSHIPS, "id"))
            run = link.parentNode.parentNode
            if target in slides and run.nodeName == "a:r":
                shapes = text_shapes(package.xml(target)).values()
                title = next((" ".join(paragraphs_of(body)) for _, body in shapes if any(paragraphs_of(body))), "")
                words = "".join(node.firstChild.data for node in run.getElementsByTagName("a:t") if node.firstChild)
                yield f"    第 {number} 页“{words}” → 第 {slides.index(target) + 1} 页“{title[:40]}”"


def fill(package, name, entry):
    """返回没有换掉的内容。"""
    document = package.xml(name)
    kept = []
    for shape_name, (shape, body) in text_shapes(document).items():
        text = entry.get("text", {}).get(shape_name)
        if text is not None:
            set_text(body, text if isinstance(text, list) else [text])
        elif any(paragraphs_of(body)) and place_of(shape) not in ("sldNum", "dt", "ftr"):
            kept.append(f"{shape_name}: {' / '.join(paragraphs_of(body))[:80]}")
    for table_name, table in tables_of(document).items():
        if table_name in entry.get("tables", {}):
            set_table(table, entry["tables"][table_name])
        else:
            kept += [f"表格“{table_name}”: {words_in_row(cells)}" for _, cells in rows_of(table)]
    for chart_name, part in charts_of(package, name, document).items():
        if chart_name in entry.get("charts", {}):
            store_chart(package, part, entry["charts"][chart_name])
        else:
            kept += [f"图表“{chart_name}”: {line}" for line in chart_lines(package, part)]
    kept += others_on(package, name)
    package.store(name, document)

    notes, notes_document, body = notes_of(package, name)
    if body and "notes" in entry:
        set_text(body, entry["notes"].split("\n"))
        package.store(notes, notes_document)
    # 讲稿和同事的批注说的是原来那一份。
    outdated = ("/comments",) if body and "notes" in entry else ("/comments", "/notesSlide")
    rels_path, rels, relations = package.relations(name)
    for node, _ in relations:
        if node.getAttribute("Type").endswith(outdated):
            node.parentNode.removeChild(node)
    package.store(rels_path, rels)
    if "notes" in entry and not body:
        add_notes(package, name, entry["notes"].split("\n"))
    return kept


def unlink_removed(package, slides):
    """目录页和母版上的按钮链接到各页；留着链接，删掉的页就会跟着进新文件。"""
    for name in list(package.parts):
        rels_path, rels, relations = package.relations(name) if name.startswith("ppt/slide") else (None, None, [])
        gone = [
            node for node, target in relations if node.getAttribute("Type").endswith("/slide") and target not in slides
        ]
        if not gone:
            continue
        document, ids = package.xml(name), [node.getAttribute("Id") for node in gone]
        remove_links(document, ids.__contains__)
        for node in gone:
            node.parentNode.removeChild(node)
        package.store(name, document)
        package.store(rels_path, rels)


def forget_old_look(package):
    """文件属性里有原来首页的缩略图和各页的标题。"""
    rels_path, rels, relations = package.relations("")
    for node, target in relations:
        if node.getAttribute("Type").endswith("/thumbnail"):
            node.parentNode.removeChild(node)
        elif node.getAttribute("Type").endswith("/extended-properties"):
            properties = package.xml(target)
            for tag in ("HeadingPairs", "TitlesOfParts"):
                for found in list(properties.getElementsByTagName(tag)):
                    found.parentNode.removeChild(found)
            package.store(target, properties)
    package.store(rels_path, rels)


def order_slides(package, slides):
    rels_path, rels, relations = package.relations("ppt/presentation.xml")
    ids = {node.getAttribute("Id") for node, _ in relations}
    for node, _ in relations:
        if node.getAttribute("Type").endswith("/slide"):
            node.parentNode.removeChild(node)
    presentation = package.xml("ppt/presentation.xml")
    order = presentation.getElementsByTagName("p:sldIdLst")[0]
    first = order.getElementsByTagName("p:sldId")[0]
    prefix = next(name.split(":")[0] for name in first.attributes.keys() if name.endswith(":id"))
    for node in list(order.childNodes):
        order.removeChild(node)
    for number, name in enumerate(slides):
        relation = rels.createElement("Relationship")
        identifier = next(f"rId{candidate}" for candidate in range(1, 10_000) if f"rId{candidate}" not in ids)
        ids.add(identifier)
        relation.setAttribute("Id", identifier)
        relation.setAttribute("Type", f"{RELATIONSHIPS}/slide")
        relation.setAttribute("Target", f"/{name}")
        rels.documentElement.appendChild(relation)
        entry = presentation.createElement("p:sldId")
        entry.setAttribute("id", str(256 + number))
        # 不写命名空间，它会顶掉上面的 id，PowerPoint 就打不开文件。
        entry.setAttributeNS(RELATIONSHIPS, f"{prefix}:id", identifier)
        order.appendChild(entry)
    # 节和自定义放映列出的是原来的页。
    for name in ("p:custShowLst", "p:extLst"):
        for node in presentation.getElementsByTagName(name):
            if node.parentNode is presentation.documentElement:
                presentation.documentElement.removeChild(node)
    package.store(rels_path, rels)
    package.store("ppt/presentation.xml", presentation)


def warn_if_open(path):
    """打开着的文件旁边有一个临时文件，各种软件的叫法不同。"""
    folder, name = os.path.split(path)
    marks = (f"~${name}", f"~${name[1:]}", f"~${name[2:]}", f".~{name}", f".~lock.{name}#")
    if any(os.path.exists(os.path.join(folder, mark)) for mark in marks):
        print(f"注意，{name} 正在别的软件里打开，没有保存的改动不在里面")


def main(command="", *arguments):
    if arguments:
        warn_if_open(arguments[0])
    if command == "list" and len(arguments) == 1:
        list_slides(*arguments)
    elif command == "build" and len(arguments) == 3:
        build(*arguments)
    else:
        sys.exit(__doc__)


if __name__ == "__main__":
    sys.stdout.reconfigure(errors="replace")
    try:
        main(*sys.argv[1:])
    except BrokenPipeError:
        # 例如后面接了 head。
        os.dup2(os.open(os.devnull, os.O_WRONLY), sys.stdout.fileno())
        sys.exit("输出没有读完就停了：列出的内容不全，要保存的文件也可能没有保存")
    except FileNotFoundError as error:
        sys.exit(f"找不到文件: {error.filename}")
    except OSError as error:
        if error.errno == errno.ENOSPC:
            sys.exit("磁盘满了，没有保存。原来的文件没有变")
        sys.exit(f"无法读写 {error.filename2 or error.filename}：可能正在 PowerPoint 或 WPS 里打开，或者是只读的")
    except json.JSONDecodeError as error:
        sys.exit(f"计划的 JSON 写法有误，第 {error.lineno} 行第 {error.colno} 个字附近")
    except (zipfile.BadZipFile, zlib.error, ExpatError, RuntimeError):
        sys.exit(f"{sys.argv[2]} 已损坏，或不是 .pptx、.potx 文件")
