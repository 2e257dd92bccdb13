"""处理 PDF 之前先看清它：页数、页面大小、加密、表单、书签，以及哪些页是扫描图片。

用法: python pdf_facts.py 文件.pdf [密码]
"""

import sys

try:
    from pypdf import PdfReader
except ModuleNotFoundError:
    sys.exit("缺少 pypdf。先安装它再运行：python -m pip install pypdf（装在会话目录的虚拟环境里，不动系统环境）")

FEW_CHARACTERS = 20


def main(path, password=None):
    reader = PdfReader(path)
    if reader.is_encrypted:
        # 只限制打印和复制的文件，打开密码是空的。
        if not reader.decrypt(password or ""):
            sys.exit("文件需要打开密码" if password is None else "密码不对")
        print("已加密，但可以打开；注意用户是否有权修改")

    sizes, scanned, blank = {}, [], []
    for number, page in enumerate(reader.pages, 1):
        width, height = (round(float(side) / 72 * 25.4) for side in (page.mediabox.width, page.mediabox.height))
        kind = f"{width}×{height} 毫米" + (f"，旋转 {page.rotation}°" if page.rotation else "")
        sizes.setdefault(kind, []).append(number)
        if len((page.extract_text() or "").strip()) < FEW_CHARACTERS:
            (scanned if has_images(page) else blank).append(number)

    print(f"共 {len(reader.pages)} 页")
    for kind, pages in sizes.items():
        print(f"  {kind}: 第 {ranges(pages)} 页")
    if scanned:
        print(f"没有文字、只有图片（扫描件，需要识别）: 第 {ranges(scanned)} 页")
    if blank:
        print(f"几乎没有文字也没有图片: 第 {ranges(blank)} 页")
    if reader.outline:
        print(f"书签 {count(reader.outline)} 条")
    for name, field in (reader.get_fields() or {}).items():
        options = field.get("/_States_") or field.get("/Opt")
        print(f"表单 {name}: {field.get('/FT')} = {field.get('/V')!r}" + (f"，可选 {options}" if options else ""))


def has_images(page):
    resources = page.get("/Resources")
    objects = resources.get_object().get("/XObject") if resources else None
    return any(item.get_object().get("/Subtype") in ("/Image", "/Form") for item in (objects or {}).values())


def count(outline):
    return sum(count(entry) if isinstance(entry, list) else 1 for entry in outline)


def ranges(numbers):
    """[1, 2, 3, 7] 写成 1-3、7。"""
    groups = []
    for number in numbers:
        if groups and groups[-1][1] == number - 1:
            groups[-1][1] = number
        else:
            groups.append([number, number])
    return "、".join(str(first) if first == last else f"{first}-{last}" for first, last in groups)


if __name__ == "__main__":
    if len(sys.argv) < 2:
        sys.exit(__doc__)
    main(*sys.argv[1:3])
