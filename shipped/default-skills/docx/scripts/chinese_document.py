"""中文 Word 文档的起点：正确的中西文字体、标题样式、页码、目录和表格。

把本文件复制到工作目录后导入:

    from chinese_document import new_document, add_contents, add_table, add_picture
    document = new_document("report")      # 或 "official"（公文版式）
    document.add_heading("一、背景", 1)
    document.add_paragraph("正文……")
    document.save("报告.docx")
"""

import io
import sys

try:
    from docx import Document
    from docx.enum.table import WD_TABLE_ALIGNMENT
    from docx.enum.text import WD_ALIGN_PARAGRAPH, WD_LINE_SPACING
    from docx.oxml import OxmlElement
    from docx.oxml.ns import qn
    from docx.shared import Cm, Pt, RGBColor
except ModuleNotFoundError:
    sys.exit(
        "缺少 python-docx。先安装它再运行：python -m pip install python-docx（装在会话目录的虚拟环境里，不动系统环境）"
    )

# 字体名按 Windows 和 WPS 的叫法写；别的系统会换成相近的字体，版面由那里的软件决定。
LAYOUTS = {
    "report": {
        "margins": (2.5, 2.5, 2.8, 2.8),
        "body": ("宋体", "Times New Roman", 12),
        "spacing": 1.5,
        "headings": [("黑体", 16), ("黑体", 14), ("黑体", 12)],
    },
    "official": {
        "margins": (3.7, 3.5, 2.8, 2.6),
        "body": ("仿宋_GB2312", "Times New Roman", 16),
        "spacing": Pt(28),
        "headings": [("黑体", 16), ("楷体_GB2312", 16), ("仿宋_GB2312", 16)],
    },
}


def new_document(layout="report"):
    rules = LAYOUTS[layout]
    document = Document()
    section = document.sections[0]
    section.page_width, section.page_height = Cm(21), Cm(29.7)
    section.top_margin, section.bottom_margin, section.left_margin, section.right_margin = map(Cm, rules["margins"])

    chinese, latin, size = rules["body"]
    normal = document.styles["Normal"]
    set_font(normal, chinese, latin, size)
    normal.paragraph_format.space_after = Pt(0)
    if isinstance(rules["spacing"], Pt):
        normal.paragraph_format.line_spacing_rule = WD_LINE_SPACING.EXACTLY
    normal.paragraph_format.line_spacing = rules["spacing"]
    # 首行缩进按字数算，改字号时仍是两个字。
    indent = normal.element.get_or_add_pPr().get_or_add_ind()
    indent.set(qn("w:firstLineChars"), "200")
    indent.set(qn("w:firstLine"), str(size * 2 * 20))

    # 列表的样式以正文为基础，不写明就会带上首行缩进。项目符号与正文的首行对齐，每深一级再缩进一些。
    for kind in ("List Bullet", "List Number"):
        for level, name in enumerate((kind, f"{kind} 2", f"{kind} 3"), 1):
            indent = document.styles[name].element.get_or_add_pPr().get_or_add_ind()
            no_indent(document.styles[name])
            indent.attrib.pop(qn("w:firstLine"))
            indent.set(qn("w:left"), str(size * 2 * 20 + 420 * level))
            indent.set(qn("w:hanging"), "420")

    set_font(document.styles["Title"], "方正小标宋简体" if layout == "official" else "黑体", latin, 22)
    center(document.styles["Title"])
    for level, (font, heading_size) in enumerate(rules["headings"], 1):
        style = document.styles[f"Heading {level}"]
        set_font(style, font, latin, heading_size, bold=layout == "report")
        style.paragraph_format.space_before = Pt(12 if layout == "report" else 0)
        style.paragraph_format.space_after = Pt(6 if layout == "report" else 0)
        if layout == "report":
            no_indent(style)
    caption = document.styles["Caption"]
    set_font(caption, "黑体", latin, 10.5)
    center(caption)
    caption.paragraph_format.space_before = caption.paragraph_format.space_after = Pt(6)
    caption.paragraph_format.line_spacing = 1.0
    for name in ("Header", "Footer"):
        set_font(document.styles[name], chinese, latin, 10.5)
        no_indent(document.styles[name])
    if layout == "official":
        add_official_page_numbers(document)
    else:
        add_page_number(section.footer.paragraphs[0])
    return document


def set_font(style, chinese, latin, size, bold=None):
    style.font.name, style.font.size, style.font.bold = latin, Pt(size), bold
    style.font.italic, style.font.color.rgb = False, RGBColor(0, 0, 0)
    fonts = style.element.get_or_add_rPr().get_or_add_rFonts()
    for theme in ("asciiTheme", "hAnsiTheme", "eastAsiaTheme", "cstheme"):
        fonts.attrib.pop(qn(f"w:{theme}"), None)
    # python-docx 只设置西文字体，中文要写在 eastAsia 里；语言决定标点的字形和位置。
    fonts.set(qn("w:eastAsia"), chinese)
    properties = style.element.rPr
    language = properties.find(qn("w:lang"))
    if language is None:
        language = OxmlElement("w:lang")
        properties.append(language)
    language.set(qn("w:eastAsia"), "zh-CN")


def no_indent(target):
    """样式或段落。按字数写的缩进优先于 first_line_indent，必须一起清掉。"""
    element = target._p if hasattr(target, "_p") else target.element
    indent = element.get_or_add_pPr().get_or_add_ind()
    indent.set(qn("w:firstLineChars"), "0")
    indent.set(qn("w:firstLine"), "0")


def center(style):
    no_indent(style)
    style.paragraph_format.alignment = WD_ALIGN_PARAGRAPH.CENTER
    borders = style.element.pPr.find(qn("w:pBdr"))
    if borders is not None:
        style.element.pPr.remove(borders)


def add_field(paragraph, instruction, placeholder=""):
    """域的内容由 Word 计算：页码、目录、题注编号。"""
    for kind in ("begin", None, "separate", "text", "end"):
        run = paragraph.add_run()
        if kind is None:
            code = OxmlElement("w:instrText")
            code.set(qn("xml:space"), "preserve")
            code.text = instruction
            run._r.append(code)
        elif kind == "text":
            run.text = placeholder
        else:
            mark = OxmlElement("w:fldChar")
            mark.set(qn("w:fldCharType"), kind)
            run._r.append(mark)


def add_page_number(paragraph):
    paragraph.alignment = WD_ALIGN_PARAGRAPH.CENTER
    add_field(paragraph, "PAGE", "1")


def add_official_page_numbers(document):
    """四号宋体，左右各一条一字线；单页码居右空一字，双页码居左空一字。"""
    set_font(document.styles["Footer"], "宋体", "宋体", 14)
    document.settings.odd_and_even_pages_header_footer = True
    section = document.sections[0]
    for footer, side in ((section.footer, "right"), (section.even_page_footer, "left")):
        paragraph = footer.paragraphs[0]
        paragraph.style = document.styles["Footer"]
        paragraph.alignment = getattr(WD_ALIGN_PARAGRAPH, side.upper())
        indent = paragraph._p.get_or_add_pPr().get_or_add_ind()
        indent.set(qn(f"w:{side}Chars"), "100")
        indent.set(qn(f"w:{side}"), "280")
        paragraph.add_run("— ")
        add_field(paragraph, "PAGE", "1")
        paragraph.add_run(" —")


def add_contents(document, levels=2):
    """目录在 Word 里打开时更新；交付时提醒用户在提示中选“是”。"""
    add_field(document.add_paragraph(), f'TOC \\o "1-{levels}" \\h \\z \\u', "打开文档后在此处更新目录")
    update = OxmlElement("w:updateFields")
    update.set(qn("w:val"), "true")
    document.settings.element.append(update)


def add_table(document, rows, widths_cm=None, caption=None):
    """第一行是表头，跨页时重复；题注在表的上方。"""
    if caption:
        title = document.add_paragraph("表 ", style="Caption")
        add_field(title, "SEQ 表 \\* ARABIC", "1")
        title.add_run(f" {caption}")
        title.paragraph_format.keep_with_next = True
    table = document.add_table(len(rows), len(rows[0]), style="Table Grid")
    table.alignment = WD_TABLE_ALIGNMENT.CENTER
    table.autofit = widths_cm is None
    for column, width in enumerate(widths_cm or ()):
        table.columns[column].width = Cm(width)
    for row_number, values in enumerate(rows):
        row = table.rows[row_number]
        properties = row._tr.get_or_add_trPr()
        properties.append(OxmlElement("w:cantSplit"))
        if row_number == 0:
            properties.append(OxmlElement("w:tblHeader"))
        for column, value in enumerate(values):
            cell = row.cells[column]
            if widths_cm:
                cell.width = Cm(widths_cm[column])
            paragraph = cell.paragraphs[0]
            no_indent(paragraph)
            paragraph.paragraph_format.line_spacing = 1.15
            run = paragraph.add_run(str(value))
            run.font.size, run.bold = Pt(10.5), row_number == 0
            is_number = row_number > 0 and str(value).replace(",", "").replace(".", "").strip("-%¥ ").isdigit()
            if row_number == 0:
                paragraph.alignment = WD_ALIGN_PARAGRAPH.CENTER
            elif is_number:
                paragraph.alignment = WD_ALIGN_PARAGRAPH.RIGHT
    return table


def upright(path):
    """手机横着存照片，另记下怎么转正；Word 不看那个记号。"""
    with open(path, "rb") as file:
        if file.read(2) != b"\xff\xd8":
            return path
    try:
        from PIL import Image, ImageOps
    except ModuleNotFoundError:
        sys.exit("缺少 Pillow，照片可能会横躺。先安装它再运行：python -m pip install pillow（装在会话目录的虚拟环境里）")
    with Image.open(path) as picture:
        if picture.getexif().get(0x0112, 1) == 1:
            return path
        turned = io.BytesIO()
        ImageOps.exif_transpose(picture).save(turned, "JPEG", quality=92)
        turned.seek(0)
        return turned


def add_picture(document, path, width_cm=14, caption=None):
    """固定行距会把图片裁成一条线，所以图片段落用单倍行距；题注在图的下方。"""
    paragraph = document.add_paragraph()
    paragraph.alignment = WD_ALIGN_PARAGRAPH.CENTER
    no_indent(paragraph)
    paragraph.paragraph_format.line_spacing = 1.0
    paragraph.paragraph_format.space_before = Pt(6)
    paragraph.add_run().add_picture(upright(path), width=Cm(width_cm))
    if caption:
        paragraph.paragraph_format.keep_with_next = True
        title = document.add_paragraph("图 ", style="Caption")
        add_field(title, "SEQ 图 \\* ARABIC", "1")
        title.add_run(f" {caption}")
