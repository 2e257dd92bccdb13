/*
 * Shows what floats above the page: menus, a popover, a toast, a dialog and a confirmation. The
 * dialog and the confirmation are rendered next to their buttons and opened through one shared
 * state, while the menus and the popover are only given a trigger. The picture script finds
 * several of these buttons by their wording and clicks them, so a changed label has to be changed
 * there too.
 */
import { Copy, MoreHorizontal, Pencil, Pin, Trash2 } from "lucide-react";
import { useState } from "react";
import { toast } from "sonner";
import { Button } from "../../../src/renderer/ui/button";
import { Confirmation } from "../../../src/renderer/ui/confirmation";
import { Dialog } from "../../../src/renderer/ui/dialog";
import { IconButton } from "../../../src/renderer/ui/icon-button";
import {
  ContextMenu,
  Menu,
  MenuCheckItem,
  MenuChoice,
  MenuDivider,
  MenuHeading,
  MenuItem,
  SubMenu,
} from "../../../src/renderer/ui/menu";
import { Popover } from "../../../src/renderer/ui/popover";
import { TextField } from "../../../src/renderer/ui/text-field";
import { Section, Specimens } from "./section";

export function Floating() {
  // Holds which of the two is open, or null for neither. As it has room for one value, the dialog
  // and the confirmation cannot be open together. Cancelling and confirming both just set it back
  // to null.
  const [open, setOpen] = useState<"dialog" | "confirmation" | null>(null);
  // Belongs to the check item, which passes its new value straight to the setter, so the menu
  // shows the mark accordingly when it is rendered again.
  const [isPinned, setIsPinned] = useState(true);
  // Has to equal the value of one of the two MenuChoice options, "time" or "name", for that option
  // to be the current one.
  const [order, setOrder] = useState("time");
  // Shared by the popover's field and the dialog's field: what is typed in one appears in the
  // other. Closing the dialog touches only the open state, so the typed text stays, whichever
  // button was used.
  const [name, setName] = useState("季度报告");
  // The first menu item and the dialog button set the same state, so both lead to the one Dialog
  // further down. The toast goes through sonner and needs no state here. The first Specimens has
  // no name, because the section's title already says enough for its single row.
  return (
    <Section title="浮层">
      <Specimens>
        <Menu trigger={<Button>菜单</Button>}>
          <MenuItem icon={<Pencil />} keys="F2" onSelect={() => setOpen("dialog")}>
            重命名
          </MenuItem>
          <MenuItem icon={<Copy />} keys="Mod+Shift+C" onSelect={() => {}}>
            复制链接
          </MenuItem>
          <MenuCheckItem checked={isPinned} onChange={setIsPinned}>
            置顶
          </MenuCheckItem>
          <MenuDivider />
          <MenuHeading>排序</MenuHeading>
          <MenuChoice
            value={order}
            onChange={setOrder}
            options={[
              { value: "time", label: "按时间" },
              { value: "name", label: "按名称" },
            ]}
          />
          <MenuDivider />
          <SubMenu label="移动到" icon={<Pin />}>
            <MenuItem onSelect={() => {}}>个人项目</MenuItem>
            <MenuItem onSelect={() => {}}>团队项目</MenuItem>
          </SubMenu>
          <MenuItem icon={<Trash2 />} tone="danger" onSelect={() => {}}>
            删除
          </MenuItem>
        </Menu>
        <Button onClick={() => setOpen("dialog")}>对话框</Button>
        <Button onClick={() => setOpen("confirmation")}>确认</Button>
        <Button onClick={() => toast.success("渠道创建成功", { description: "已经可以用它开始新的对话。" })}>
          通知
        </Button>
        <Popover label="思考强度" trigger={<Button>弹出层</Button>}>
          <TextField label="名称" value={name} onChange={setName} />
        </Popover>
        <ContextMenu
          trigger={
            <div className="rounded-md border border-dashed border-outline px-3 py-1.5 text-control text-muted-foreground">
              右键点这里
            </div>
          }
        >
          <MenuItem icon={<Copy />} onSelect={() => {}}>
            复制图片
          </MenuItem>
          <MenuItem icon={<Trash2 />} tone="danger" disabled onSelect={() => {}}>
            删除图片
          </MenuItem>
        </ContextMenu>
        <IconButton label="更多操作" icon={<MoreHorizontal />} />
      </Specimens>
      <Dialog
        isOpen={open === "dialog"}
        onClose={() => setOpen(null)}
        title="重命名项目"
        description="项目文件夹的名字不会改变。"
        size="small"
        actions={
          <>
            <Button onClick={() => setOpen(null)}>取消</Button>
            <Button kind="primary" onClick={() => setOpen(null)}>
              重命名
            </Button>
          </>
        }
      >
        <TextField label="名称" autoFocus value={name} onChange={setName} />
      </Dialog>
      <Confirmation
        isOpen={open === "confirmation"}
        title="删除“公司内部的模型网关”？"
        description="保存的 API Key 会一起删除，之后无法恢复。已有的对话会保留。"
        confirmLabel="删除渠道"
        tone="danger"
        onConfirm={() => setOpen(null)}
        onCancel={() => setOpen(null)}
      />
    </Section>
  );
}
