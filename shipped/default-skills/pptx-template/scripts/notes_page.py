"""给没有备注页的幻灯片加上一张。整个模板都没有备注时，连同备注母版一起加，否则 PowerPoint 说文件有问题。"""

import posixpath
from xml.sax.saxutils import escape

OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006/relationships"
TYPES = "application/vnd.openxmlformats-officedocument.presentationml"
SPACES = (
    'xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" '
    f'xmlns:r="{OFFICE}" xmlns:p="http://schemas.openxmlformats.org/presentationml/2006/main"'
)
COLORS = " ".join(f'accent{number}="accent{number}"' for number in range(1, 7))
COLOR_MAP = f'<p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" {COLORS} hlink="hlink" folHlink="folHlink"/>'
MASTER, SLIDE = "ppt/notesMasters/notesMaster1.xml", "ppt/notesSlides/notesSlide{}.xml"


def shape(number, name, place, area="", text=""):
    """画面和讲稿两个占位符；位置写在母版里。"""
    x, y, width, height = area or (0, 0, 0, 0)
    frame = f'<a:xfrm><a:off x="{x}" y="{y}"/><a:ext cx="{width}" cy="{height}"/></a:xfrm>' if area else ""
    outline = '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom>' if area else ""
    body = f"<p:txBody><a:bodyPr/><a:lstStyle/>{text}</p:txBody>" if text else ""
    locks = '<a:spLocks noGrp="1" noRot="1" noChangeAspect="1"/>' if place == "sldImg" else '<a:spLocks noGrp="1"/>'
    return (
        f'<p:sp><p:nvSpPr><p:cNvPr id="{number}" name="{name}"/><p:cNvSpPr>{locks}</p:cNvSpPr>'
        f'<p:nvPr><p:ph type="{place}" idx="{number}"/></p:nvPr></p:nvSpPr><p:spPr>{frame}{outline}</p:spPr>{body}</p:sp>'
    )


def page(kind, shapes, rest):
    tree = '<p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>' + shapes
    xml = f"<p:{kind} {SPACES}><p:cSld><p:spTree>{tree}</p:spTree></p:cSld>{rest}</p:{kind}>"
    return f'<?xml version="1.0" encoding="UTF-8" standalone="yes"?>{xml}'.encode()


def add_part(package, name, data, content_type, targets):
    package.parts[name] = data
    relations = "".join(
        f'<Relationship Id="rId{number}" Type="{OFFICE}/{kind}" Target="/{target}"/>'
        for number, (kind, target) in enumerate(targets, 1)
    )
    folder, base = posixpath.split(name)
    space = "http://schemas.openxmlformats.org/package/2006/relationships"
    package.parts[f"{folder}/_rels/{base}.rels"] = f'<Relationships xmlns="{space}">{relations}</Relationships>'.encode()
    types = package.xml("[Content_Types].xml")
    override = types.createElement("Override")
    override.setAttribute("PartName", f"/{name}")
    override.setAttribute("ContentType", content_type)
    types.documentElement.appendChild(override)
    package.store("[Content_Types].xml", types)


def relate(package, owner, kind, target):
    path, document, relations = package.relations(owner)
    known = {node.getAttribute("Id") for node in document.getElementsByTagName("Relationship")}
    number = next(number for number in range(1, 99_999) if f"rId{number}" not in known)
    node = document.createElement("Relationship")
    for name, value in {"Id": f"rId{number}", "Type": f"{OFFICE}/{kind}", "Target": f"/{target}"}.items():
        node.setAttribute(name, value)
    document.documentElement.appendChild(node)
    package.store(path, document)
    return f"rId{number}"


def master_of(package):
    presentation = "ppt/presentation.xml"
    for node, target in package.relations(presentation)[2]:
        if node.getAttribute("Type").endswith("/notesMaster"):
            return target
    theme = next(name for name in sorted(package.parts) if name.startswith("ppt/theme/theme"))
    own_theme = "ppt/theme/themeOfNotes.xml"
    add_part(package, own_theme, package.parts[theme], "application/vnd.openxmlformats-officedocument.theme+xml", [])
    shapes = shape(2, "幻灯片图像", "sldImg", (685800, 1143000, 5486400, 3086100)) + shape(
        3, "备注", "body", (685800, 4400550, 5486400, 3600450), "<a:p><a:r><a:t>备注</a:t></a:r></a:p>"
    )
    add_part(
        package, MASTER, page("notesMaster", shapes, COLOR_MAP), f"{TYPES}.notesMaster+xml", [("theme", own_theme)]
    )
    document = package.xml(presentation)
    masters, master = document.createElement("p:notesMasterIdLst"), document.createElement("p:notesMasterId")
    master.setAttribute("r:id", relate(package, presentation, "notesMaster", MASTER))
    masters.appendChild(master)
    first = document.getElementsByTagName("p:sldMasterIdLst")[0]
    first.parentNode.insertBefore(masters, first.nextSibling)
    package.store(presentation, document)
    return MASTER


def add_notes(package, slide, lines):
    number = next(number for number in range(1, 99_999) if SLIDE.format(number) not in package.parts)
    text = "".join(f"<a:p><a:r><a:t>{escape(line)}</a:t></a:r></a:p>" for line in lines)
    shapes = shape(2, "幻灯片图像", "sldImg") + shape(3, "备注", "body", text=text)
    data = page("notes", shapes, "<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr>")
    targets = [("notesMaster", master_of(package)), ("slide", slide)]
    add_part(package, SLIDE.format(number), data, f"{TYPES}.notesSlide+xml", targets)
    relate(package, slide, "notesSlide", SLIDE.format(number))
