/*
 * Builds the context menu of a page from what was under the pointer. Each kind of target adds a
 * group of entries, and a click on nothing in particular gets the page's own moves instead.
 * Editing entries go through run, the others through the commands and callbacks of the surrounding
 * view.
 */
import { shortened } from "@riziro/shared";
import type { ViewCommand, ViewMenu } from "@riziro/shared/web-view";
import {
  ArrowLeft,
  ArrowRight,
  ClipboardPaste,
  Copy,
  Download,
  ExternalLink,
  Image,
  Quote,
  Redo2,
  RotateCw,
  Scissors,
  Search,
  TextSelect,
  Undo2,
} from "lucide-react";
import { MenuDivider, MenuItem } from "../../ui/menu";
import type { BrowserCommands } from "./browser-commands";
import type { PageMoves } from "./page-moves";

/** What the menu can do with the page around what was clicked. */
export interface PageDeeds {
  commands: BrowserCommands;
  /**
   * A missing back or forward disables its entry rather than hiding it; reload can always be
   * chosen.
   */
  moves: PageMoves;
  /** In a page of its own. */
  onOpen(address: string): void;
  /**
   * Gets the whole selection; only the entry's label is shortened.
   */
  onSearch(text: string): void;
  /** For files of the person's own. */
  onQuote: ((text: string) => void) | undefined;
}

interface PageMenuProps extends PageDeeds {
  clicked: ViewMenu;
  run(command: ViewCommand): void;
}

const longestShown = 12;

/** The entries of the menu over a page. */
export function PageMenu({ clicked, commands, moves, run, ...on }: PageMenuProps) {
  const { link, picture, selection, isEditable } = clicked;
  // An empty text field counts too: it offers undo, redo, paste and select all, with cut and copy
  // disabled, and no page moves.
  const isSomething = link || picture || selection || isEditable;
  // Each item is a group or something falsy, which the filter drops. A link inside selected,
  // read-only text without onQuote gives three groups: link, copy and search. With onQuote,
  // quoting takes the place of searching.
  const groups = [
    link && (
      <>
        <MenuItem icon={<ExternalLink />} onSelect={() => on.onOpen(link)}>
          在新页面打开链接
        </MenuItem>
        <MenuItem icon={<Download />} onSelect={() => void commands.saveLink(link)}>
          链接另存为…
        </MenuItem>
        <MenuItem icon={<Copy />} onSelect={() => void commands.copy(link)}>
          复制链接地址
        </MenuItem>
      </>
    ),
    picture && (
      <>
        <MenuItem icon={<Image />} onSelect={() => on.onOpen(picture)}>
          在新页面打开图片
        </MenuItem>
        <MenuItem icon={<Copy />} onSelect={() => void commands.copy(picture)}>
          复制图片地址
        </MenuItem>
      </>
    ),
    isEditable && (
      <>
        <MenuItem icon={<Undo2 />} onSelect={() => run("undo")}>
          撤销
        </MenuItem>
        <MenuItem icon={<Redo2 />} onSelect={() => run("redo")}>
          重做
        </MenuItem>
      </>
    ),
    (selection || isEditable) && (
      <>
        {isEditable && (
          <MenuItem icon={<Scissors />} disabled={!selection} onSelect={() => run("cut")}>
            剪切
          </MenuItem>
        )}
        <MenuItem icon={<Copy />} disabled={!selection} onSelect={() => run("copy")}>
          复制
        </MenuItem>
        {isEditable && (
          <MenuItem icon={<ClipboardPaste />} onSelect={() => run("paste")}>
            粘贴
          </MenuItem>
        )}
        {isEditable && (
          <MenuItem icon={<TextSelect />} onSelect={() => run("selectAll")}>
            全选
          </MenuItem>
        )}
      </>
    ),
    selection && on.onQuote && (
      <MenuItem icon={<Quote />} onSelect={() => on.onQuote?.(selection)}>
        引用到输入框
      </MenuItem>
    ),
    selection && !isEditable && !on.onQuote && (
      <MenuItem icon={<Search />} onSelect={() => on.onSearch(selection)}>
        搜索“{shortened(selection, longestShown)}”
      </MenuItem>
    ),
    !isSomething && (
      <>
        <MenuItem icon={<ArrowLeft />} disabled={!moves.back} onSelect={() => moves.back?.()}>
          后退
        </MenuItem>
        <MenuItem icon={<ArrowRight />} disabled={!moves.forward} onSelect={() => moves.forward?.()}>
          前进
        </MenuItem>
        <MenuItem icon={<RotateCw />} onSelect={moves.reload}>
          刷新
        </MenuItem>
        <MenuDivider />
        <MenuItem icon={<TextSelect />} onSelect={() => run("selectAll")}>
          全选
        </MenuItem>
      </>
    ),
  ].filter(Boolean);
  // Dividers go by index, so the falsy items must be gone by now; otherwise a menu could begin
  // with a divider. Three groups get two dividers.
  return groups.map((group, index) => (
    // The groups of one menu never change.
    <div key={index} role="group">
      {index > 0 && <MenuDivider />}
      {group}
    </div>
  ));
}
