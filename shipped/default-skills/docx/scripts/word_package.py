"""Word 文件的各个部分：原样读出，只写回改过的文字。replace_text.py 和 outline.py 用它。只需要 Python 3。"""

import errno
import json
import os
import sys
import zipfile
import zlib
from xml.parsers.expat import ExpatError, ParserCreate

MAIN_TYPES = {
    ".docx": b"application/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml",
    ".dotx": b"application/vnd.openxmlformats-officedocument.wordprocessingml.template.main+xml",
    ".docm": b"application/vnd.ms-word.document.macroEnabled.main+xml",
    ".dotm": b"application/vnd.ms-word.template.macroEnabledTemplate.main+xml",
}
MOST_UNPACKED = 2**30


def unpacked(package):
    """每个部分的内容。别有用心的文件很小，解开却能占满内存；正常的 Office 文件也不用 DOCTYPE。"""
    if sum(part.file_size for part in package.infolist()) > MOST_UNPACKED:
        sys.exit("文件解开后超过 1 GB，没有打开。它可能有害；确实需要时，请用户在 Office 里打开，压缩图片或拆开后另存")
    parts = {name: package.read(name) for name in package.namelist() if not name.endswith("/")}
    if any(b"<!DOCTYPE" in data[:1000] for name, data in parts.items() if name.endswith((".xml", ".rels"))):
        raise zipfile.BadZipFile
    # 改动按 UTF-8 写回。
    own = (data for name, data in parts.items() if name.startswith("word/") and name.endswith(".xml"))
    if any(data[:2] in (b"\xff\xfe", b"\xfe\xff") for data in own):
        raise zipfile.BadZipFile
    return parts


def read_parts(path):
    """部分的名称到内容，按原来的顺序。"""
    with open(path, "rb") as file:
        if file.read(4) == b"\xd0\xcf\x11\xe0":
            sys.exit(f"{path} 是旧的 .doc 格式，或设有打开密码。请先在 Word 或 WPS 里去掉密码，另存为 .docx")
    with zipfile.ZipFile(path) as package:
        parts = unpacked(package)
    if "word/document.xml" not in parts:
        sys.exit(f"{path} 不是 Word 文档")
    return parts


def write_parts(parts, path):
    """模板存成文档时，文件里记的类型也要改，否则 Word 打不开。"""
    wanted = MAIN_TYPES.get(os.path.splitext(path)[1].lower())
    if not wanted:
        sys.exit(f"新文件的名称应以 {'、'.join(MAIN_TYPES)} 之一结尾: {path}")
    if "word/vbaProject.bin" in parts and b"macroEnabled" not in wanted:
        sys.exit("原文件带有宏，新文件的名称请用 .docm 结尾")
    types = parts.get("[Content_Types].xml")
    if not types:
        raise zipfile.BadZipFile
    for known in MAIN_TYPES.values():
        types = types.replace(b'"' + known + b'"', b'"' + wanted + b'"')
    path = os.path.realpath(path)
    if not os.path.isdir(os.path.dirname(path)):
        raise FileNotFoundError(errno.ENOENT, "", os.path.dirname(path))
    if os.path.exists(path) and not os.access(path, os.W_OK):
        raise PermissionError(errno.EACCES, "", path)
    # 写完整了才换上去：磁盘满了或中途停下，原来的文件还在。
    unfinished = f"{path}.{os.getpid()}.tmp"
    try:
        with zipfile.ZipFile(unfinished, "w", zipfile.ZIP_DEFLATED) as package:
            for name, data in {**parts, "[Content_Types].xml": types}.items():
                if name.endswith((".xml", ".rels")):
                    ParserCreate().Parse(data, True)
                package.writestr(name, data)
        os.replace(unfinished, path)
    finally:
        if os.path.exists(unfinished):
            os.unlink(unfinished)


def warn_if_open(path):
    """打开着的文件旁边有一个临时文件，各种软件的叫法不同。"""
    folder, name = os.path.split(path)
    marks = (f"~${name}", f"~${name[1:]}", f"~${name[2:]}", f".~{name}", f".~lock.{name}#")
    if any(os.path.exists(os.path.join(folder, mark)) for mark in marks):
        print(f"注意，{name} 正在别的软件里打开，没有保存的改动不在里面")


def run(main, usage, least, most):
    """用命令行的参数运行，出错时说人话。"""
    sys.stdout.reconfigure(errors="replace")
    arguments = sys.argv[1:]
    if not least <= len(arguments) <= most:
        sys.exit(usage)
    try:
        warn_if_open(arguments[0])
        main(*arguments)
    except BrokenPipeError:
        # 例如后面接了 head。
        os.dup2(os.open(os.devnull, os.O_WRONLY), sys.stdout.fileno())
        sys.exit("输出没有读完就停了：列出的内容不全，要保存的文件也可能没有保存")
    except FileNotFoundError as error:
        sys.exit(f"找不到文件: {error.filename}")
    except OSError as error:
        if error.errno == errno.ENOSPC:
            sys.exit("磁盘满了，没有保存。原来的文件没有变")
        sys.exit(f"无法读写 {error.filename2 or error.filename}：可能正在 Word 或 WPS 里打开，或者是只读的")
    except json.JSONDecodeError as error:
        sys.exit(f"JSON 写法有误，第 {error.lineno} 行第 {error.colno} 个字附近")
    except (zipfile.BadZipFile, zlib.error, ExpatError, SyntaxError, RuntimeError):
        sys.exit(f"{arguments[0]} 已损坏，或不是 .docx、.docm、.dotx、.dotm 文件")
