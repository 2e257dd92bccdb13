"""用现成的 PPT 模板或往期文件做新的一份：挑选页面、排序、换文字，版式和母版原样保留。只需要 Python 3。

看有什么:  python template_deck.py list 模板.pptx
生成:      python template_deck.py build 模板.pptx 新文件.pptx 计划.json

计划是新文件的每一页，page 是模板里的页码，可以重复使用；text 按形状名称给出新文字，列表表示多个段落:

[
  {"page": 1, "text": {"标题 1": "三季度复盘"}},
  {"page": 4, "text": {"标题 1": "收入超目标 8%", "内容 2": ["华东贡献一半", "新客占三成"]}}
]

没有提到的形状保持原文。计划里有模板中不存在的页或形状时，什么都不生成。
"""

import json
import posixpath
import re
import sys
import zipfile
from xml.dom import minidom

RELATIONSHIPS = "http://schemas.openxmlformats.org/officeDocument/2006/relationships"
# 每页自己的部件；图片、版式和主题可以由多页共用。
OWN_PARTS = ("ppt/charts/", "ppt/embeddings/", "ppt/diagrams/", "ppt/drawings/")


class Package:
    def __init__(self, path):
        with zipfile.ZipFile(path) as file:
            self.parts = {name: file.read(name) for name in file.namelist() if not name.endswith("/")}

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

    def copy(self, name):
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
                if node.getAttribute("Type").endswith("/notesSlide"):
                    node.parentNode.removeChild(node)
                elif target.startswith(OWN_PARTS):
                    node.setAttribute("Target", "/" + self.copy(target))
            self.store(f"{folder}/_rels/{stem}{number}{extension}.rels", document)
        return new

    def save(self, path):
        """只写还用得到的部件，删掉的页连同它的备注和图表一起消失。"""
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
        with zipfile.ZipFile(path, "w", zipfile.ZIP_DEFLATED) as file:
            for name, data in self.parts.items():
                if name in reachable:
                    file.writestr(name, data)


def slides_of(package):
    targets = {node.getAttribute("Id"): target for node, target in package.relations("ppt/presentation.xml")[2]}
    presentation = package.xml("ppt/presentation.xml")
    return [
        targets[node.getAttributeNS(RELATIONSHIPS, "id")] for node in presentation.getElementsByTagName("p:sldId")
    ]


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


def paragraphs_of(body):
    return [
        "".join(node.firstChild.data for node in paragraph.getElementsByTagName("a:t") if node.firstChild)
        for paragraph in body.getElementsByTagName("a:p")
    ]


def set_text(body, texts):
    """每个新段落沿用原来同一位置的段落格式，文字沿用它的第一种字体格式。"""
    old = [node for node in body.childNodes if node.nodeName == "a:p"]
    for index, text in enumerate(texts):
        paragraph = old[min(index, len(old) - 1)].cloneNode(True)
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


def list_slides(path):
    package = Package(path)
    for number, name in enumerate(slides_of(package), 1):
        relations = package.relations(name)[2]
        kinds = [node.getAttribute("Type").rsplit("/", 1)[-1] for node, _ in relations]
        layout = next(target for node, target in relations if node.getAttribute("Type").endswith("/slideLayout"))
        layout_name = package.xml(layout).getElementsByTagName("p:cSld")[0].getAttribute("name")
        extras = [f"{title} {kinds.count(kind)}" for kind, title in (("image", "图片"), ("chart", "图表")) if kind in kinds]
        print(f"第 {number} 页（版式“{layout_name}”{'，' if extras else ''}{'，'.join(extras)}）")
        for shape_name, (shape, body) in text_shapes(package.xml(name)).items():
            if not any(paragraphs_of(body)) and not shape.getElementsByTagName("p:ph"):
                continue
            extents = shape.getElementsByTagName("a:ext")
            width = next((int(node.getAttribute("cx")) for node in extents if node.hasAttribute("cx")), 0)
            size = f"，宽 {width / 360000:.0f} 厘米" if width else ""
            print(f"    {shape_name}{size}: {' / '.join(paragraphs_of(body))[:80]}")


def build(template, target, plan_path):
    with open(plan_path, encoding="utf-8") as file:
        plan = json.load(file)
    package = Package(template)
    originals = slides_of(package)
    faults = []
    for number, entry in enumerate(plan, 1):
        if not 1 <= entry["page"] <= len(originals):
            faults.append(f"第 {number} 项: 模板没有第 {entry['page']} 页")
            continue
        known = text_shapes(package.xml(originals[entry["page"] - 1]))
        faults += [f"第 {number} 项: 第 {entry['page']} 页没有“{name}”" for name in entry.get("text", {}) if name not in known]
    if faults:
        sys.exit("\n".join(faults))

    # 先复制再改，重复使用的页面才都从模板的原文开始。
    slides = []
    for entry in plan:
        original = originals[entry["page"] - 1]
        slides.append(package.copy(original) if original in slides else original)
    for entry, name in zip(plan, slides):
        document = package.xml(name)
        shapes = text_shapes(document)
        for shape_name, text in entry.get("text", {}).items():
            set_text(shapes[shape_name][1], text if isinstance(text, list) else [text])
        package.store(name, document)

    order_slides(package, slides)
    package.save(target)
    print(f"已生成 {len(slides)} 页: {target}")


def order_slides(package, slides):
    rels_path, rels, relations = package.relations("ppt/presentation.xml")
    ids = {node.getAttribute("Id") for node, _ in relations}
    for node, _ in relations:
        if node.getAttribute("Type").endswith("/slide"):
            node.parentNode.removeChild(node)
    presentation = package.xml("ppt/presentation.xml")
    order = presentation.getElementsByTagName("p:sldIdLst")[0]
    prefix = next(name.split(":")[0] for name in order.firstChild.attributes.keys() if name.endswith(":id"))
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
        entry.setAttribute(f"{prefix}:id", identifier)
        order.appendChild(entry)
    # 节和自定义放映列出的是原来的页。
    for name in ("p:custShowLst", "p:extLst"):
        for node in presentation.getElementsByTagName(name):
            if node.parentNode is presentation.documentElement:
                presentation.documentElement.removeChild(node)
    package.store(rels_path, rels)
    package.store("ppt/presentation.xml", presentation)


if __name__ == "__main__":
    command, *arguments = sys.argv[1:] or ["help"]
    if command == "list" and len(arguments) == 1:
        list_slides(*arguments)
    elif command == "build" and len(arguments) == 3:
        build(*arguments)
    else:
        sys.exit(__doc__)
