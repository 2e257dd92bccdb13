/*
 * Explains how to make a skin: the folder layout, the two required files, message styles and the
 * rules for images. The manifest and the style sheet are imported as raw text from the shipped
 * template, so the dialog shows and copies what those files contain. The limits and rules in the
 * prose are written by hand and have to be kept in step with whatever enforces them. The small
 * components at the end only give the text its form.
 */
import { Copy, FolderOpen } from "lucide-react";
import type { ReactNode } from "react";
import manifestTemplate from "../../../../../shipped/skins/template/my-skin/manifest.json?raw";
import sheetTemplate from "../../../../../shipped/skins/template/my-skin/skin.css?raw";
import { copyText } from "../../../lib/copy-text";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { Button } from "../../../ui/button";
import { Dialog } from "../../../ui/dialog";

/**
 * Shown in a pre element, so its spaces and line breaks appear exactly as typed here.
 */
const tree = `my-skin/
├── manifest.json
├── skin.css
├── preview.webp       # 可选，推荐
└── assets/            # 可选，本地背景图片
    └── background.webp`;

/**
 * Whether it is open is up to the parent; the dialog keeps nothing between two openings.
 */
export function SkinGuideDialog({ isOpen, onClose }: { isOpen: boolean; onClose(): void }) {
  function openTemplates(): void {
    // Only a failure is reported here, as the opened folder speaks for itself.
    desktopAPI.openSkinTemplateFolder().catch(() => toast.error("打开模板目录失败，请重试"));
  }
  // Both files go to the clipboard as one text, the manifest first and a blank line between them,
  // so they have to be separated again when pasted.
  const copyTemplates = () => void copyText(`${manifestTemplate}\n\n${sheetTemplate}`, "完整模板已复制");
  return (
    <Dialog
      isOpen={isOpen}
      onClose={onClose}
      size="large"
      title="制作 Riziro 皮肤"
      description="创建文件夹，按模板填写文件后压缩为 ZIP；ZIP 根目录或单层包装目录均可导入。"
      actions={
        <>
          <Button icon={<FolderOpen />} onClick={openTemplates}>
            打开官方模板目录
          </Button>
          <Button kind="primary" icon={<Copy />} onClick={copyTemplates}>
            复制完整模板
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-5 text-control select-text">
        <Chapter title="目录结构">
          <Code>{tree}</Code>
        </Chapter>
        <Chapter title="1. manifest.json">
          <p>id 必须为 kebab-case，tone 只能是 light 或 dark；新皮肤请使用 Surface Contract v2。</p>
          <Code label="manifest.json">{manifestTemplate}</Code>
        </Chapter>
        <Chapter title="2. skin.css">
          <p>
            主要修改 <Name>:root</Name> 中的 HSL 颜色 token；可使用渐变，也可引用包内 <Name>assets/</Name> 图片。
          </p>
          <Code label="skin.css">{sheetTemplate}</Code>
        </Chapter>
        <Chapter title="消息样式（可选）">
          <p>
            默认布局中，Agent 消息保持透明，用户消息只有内容区的小气泡。<Name>--message-surface</Name> 与{" "}
            <Name>--message-user-surface</Name> 是可选颜色 token，修改它们不会自动让整条消息变成卡片。
          </p>
          <p>
            如需整条消息卡片化，在皮肤 <Name>skin.css</Name> 显式添加 <Name>.message-item.is-assistant</Name> 或{" "}
            <Name>.message-item.is-user</Name> 背景规则；如只想调整默认用户小气泡，则覆盖{" "}
            <Name>{'.message-item.is-user [class~="bg-primary/10"]'}</Name>。两种可复制示例均在官方模板注释中。
          </p>
        </Chapter>
        <Chapter title="图片背景与安全规则">
          <ul className="flex list-disc flex-col gap-1 pl-5">
            <li>
              图片只放在 <Name>assets/</Name>，支持 png、jpg、jpeg、webp、svg，单张不超过 4 MB。
            </li>
            <li>
              可选缩略图 <Name>preview.png|webp|jpg|jpeg|svg</Name> 放在皮肤包根目录（不是 <Name>assets/</Name>
              ），不超过 2 MB；Agent 创建的皮肤会自动从壁纸派生缩略图。
            </li>
            <li>
              CSS 使用 <Name>{'url("assets/background.webp")'}</Name>；应用会改写为受限的{" "}
              <Name>{"riziro-skin://<skin-id>/assets/..."}</Name> 协议。
            </li>
            <li>
              禁止外链、<Name>file:</Name>、<Name>data:</Name>、<Name>@import</Name>、<Name>@font-face</Name> 和{" "}
              <Name>../</Name> 路径。
            </li>
            <li>完整皮肤包最多 5 MB，skin.css 最多 512 KB。</li>
          </ul>
        </Chapter>
      </div>
    </Dialog>
  );
}

/**
 * Its title is an h3 and is the only place where the chapter's number appears, so a new chapter in
 * between means renumbering by hand.
 */
function Chapter({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="flex flex-col gap-2">
      <h3 className="font-semibold">{title}</h3>
      {children}
    </section>
  );
}

/**
 * Takes a single string. Text with quotes, braces or angle brackets is therefore passed as a
 * string expression, which keeps JSX from reading it as markup.
 */
const Name = ({ children }: { children: string }) => (
  <code className="rounded-xs bg-muted px-1 font-mono text-caption">{children}</code>
);

/**
 * Long files scroll within a limited height instead of stretching the dialog. The caption is left
 * out without a label, as for the folder tree. Trailing white space is cut so that a file's last
 * line break doesn't show as an empty line; copying uses the text uncut.
 */
function Code({ label, children }: { label?: string; children: string }) {
  return (
    <figure className="overflow-hidden rounded-md border border-border">
      {label && (
        <figcaption className="border-b border-border px-3 py-1 font-mono text-caption text-muted-foreground">
          {label}
        </figcaption>
      )}
      <pre className="max-h-80 overflow-auto bg-muted/50 px-3 py-2 font-mono text-caption">{children.trimEnd()}</pre>
    </figure>
  );
}
