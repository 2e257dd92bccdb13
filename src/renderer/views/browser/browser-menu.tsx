/*
 * Lists the rarer actions for a page and greys out those that the page's state does not allow.
 * Some go straight to the commands, while a new page, finding and zooming are left to the parent,
 * which holds the state for them. Translation is the one whose progress is followed here.
 */
import { ClipboardPaste, EllipsisVertical, ExternalLink, Languages, Plus, Search, ZoomIn, ZoomOut } from "lucide-react";
import { useAction } from "../../lib/use-action";
import { shortcutOf } from "../../state/keys";
import { BusyLine } from "../../ui/busy-line";
import { IconButton } from "../../ui/icon-button";
import { Menu, MenuDivider, MenuItem } from "../../ui/menu";
import type { BrowserCommands } from "./browser-commands";
import { isWebPage, type BrowserPageState } from "./browser-page-state";

interface BrowserMenuProps {
  state: BrowserPageState;
  commands: BrowserCommands;
  onNewPage(): void;
  onFind(): void;
  /**
   * 1 makes the page larger, -1 smaller. The parent works out the factor.
   */
  onZoom(direction: 1 | -1): void;
  /** The keys are meant for the page again. */
  onLeave(): void;
}

/** What is done with a page less often than going somewhere. */
export function BrowserMenu({ state, commands, onLeave, ...on }: BrowserMenuProps) {
  // translate rejects when it fails and shows no toast itself, so the failure text is given here.
  // Its busy line stands outside the menu and does not depend on the menu being open.
  const translation = useAction("没能翻译", commands.translate);
  // False on the start page, which has nothing to search, zoom or paste into. Translation asks for
  // more, namely an http or https address that is no local file. Opening outside takes either of
  // the two.
  const hasPage = state.url !== "";
  /** The menu has given the keys to its button. */
  const inPage = (act: () => void) => () => {
    // Focus goes back first, so that the act begins with the keys already in the page. A new page
    // and finding do without this, since they lead to another place than this page.
    onLeave();
    act();
  };
  return (
    <>
      <Menu align="end" trigger={<IconButton label="更多" icon={<EllipsisVertical />} />}>
        <MenuItem icon={<Plus />} keys={shortcutOf("browser-new-page").keys} onSelect={on.onNewPage}>
          新建页面
        </MenuItem>
        <MenuItem icon={<Search />} keys={shortcutOf("file-find").keys} disabled={!hasPage} onSelect={on.onFind}>
          在网页中查找
        </MenuItem>
        <MenuItem icon={<Languages />} disabled={!isWebPage(state)} onSelect={inPage(translation.run)}>
          {state.translated ? "显示原文" : "翻译成中文（由在线服务翻译）"}
        </MenuItem>
        <MenuItem icon={<ClipboardPaste />} disabled={!hasPage} onSelect={inPage(() => void commands.paste())}>
          粘贴剪贴板文字
        </MenuItem>
        <MenuDivider />
        <MenuItem
          icon={<ZoomIn />}
          disabled={!hasPage}
          keys={shortcutOf("browser-zoom-in").keys}
          onSelect={inPage(() => on.onZoom(1))}
        >
          放大
        </MenuItem>
        <MenuItem
          icon={<ZoomOut />}
          disabled={!hasPage}
          keys={shortcutOf("browser-zoom-out").keys}
          onSelect={inPage(() => on.onZoom(-1))}
        >
          缩小
        </MenuItem>
        <MenuDivider />
        <MenuItem
          icon={<ExternalLink />}
          disabled={!state.localFile && !isWebPage(state)}
          onSelect={inPage(() => void commands.openInSystem())}
        >
          {state.localFile ? "用默认应用打开" : "在系统浏览器中打开"}
        </MenuItem>
      </Menu>
      {translation.isBusy && <BusyLine />}
    </>
  );
}
