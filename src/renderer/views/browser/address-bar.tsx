import type { BrowserBookmark, BrowserStartPage } from "@riziro/shared/messages";
import {
  ArrowLeft,
  ArrowRight,
  ClipboardPaste,
  EllipsisVertical,
  ExternalLink,
  Languages,
  Plus,
  RotateCw,
  Search,
  Star,
  X,
  ZoomIn,
  ZoomOut,
} from "lucide-react";
import { useMemo, useState, type RefObject } from "react";
import { useAction } from "../../lib/use-action";
import { shortcutOf } from "../../state/keys";
import { BusyLine } from "../../ui/busy-line";
import { Button } from "../../ui/button";
import { Combobox } from "../../ui/combobox";
import { IconButton } from "../../ui/icon-button";
import { Menu, MenuDivider, MenuItem } from "../../ui/menu";
import type { Option } from "../../ui/option";
import { Tooltip } from "../../ui/tooltip";
import { readableAddress } from "./address-text";
import type { BrowserCommands } from "./browser-commands";
import type { BrowserPageState } from "./browser-page-state";
import { zoomedIn, zoomedOut } from "./zoom-steps";

interface AddressBarProps {
  state: BrowserPageState;
  isLoading: boolean;
  commands: BrowserCommands;
  inputRef: RefObject<HTMLInputElement | null>;
  /** What is being opened, or could not be. */
  opened: string | undefined;
  /** What the person has opened before. */
  known: Pick<BrowserStartPage, "bookmarks" | "recentHistory">;
  /** Missing when there is nothing to go to. */
  onBack: (() => void) | undefined;
  onForward: (() => void) | undefined;
  onOpen(typed: string): void;
  /** The keys are meant for the page again. */
  onLeave(): void;
  /** With the bookmark that the page has already. */
  onBookmark(known: BrowserBookmark | undefined): void;
  onFind(): void;
  onNewPage(): void;
  reload(): void;
  zoom(factor: number): void;
}

/** Where the page is, and what can be done with it. */
export function AddressBar({
  state,
  isLoading,
  commands,
  inputRef,
  opened,
  known,
  reload,
  zoom,
  ...on
}: AddressBarProps) {
  /** Null while nobody types: then the address is that of the page. */
  const [typed, setTyped] = useState<string | null>(null);
  const address = opened ?? state.localFile?.name ?? state.url;
  const { bookmarks, recentHistory } = known;
  const suggestions = useMemo(() => suggestionsOf({ bookmarks, recentHistory }), [bookmarks, recentHistory]);
  const bookmark = bookmarks.find(({ url }) => url === state.url);
  const isWebPage = /^https?:/.test(state.url) && !state.localFile;
  const hasPage = state.url !== "";
  const resetZoom = shortcutOf("browser-zoom-reset");
  const canBookmark = isWebPage && opened === undefined && !state.loadError;

  const translation = useAction("没能翻译", commands.translate);

  /** The menu has given the keys to its button. */
  const inPage = (act: () => void) => () => {
    on.onLeave();
    act();
  };
  function open(wanted: string): void {
    on.onOpen(wanted);
    on.onLeave();
  }
  return (
    <form
      className="relative flex shrink-0 items-center gap-0.5 border-b border-border px-1.5 py-1"
      onSubmit={(event) => {
        event.preventDefault();
        if (typed !== null) return open(typed);
        if (hasPage || opened) reload();
        on.onLeave();
      }}
    >
      <IconButton label="后退" icon={<ArrowLeft />} disabled={!on.onBack} onClick={on.onBack} />
      <IconButton label="前进" icon={<ArrowRight />} disabled={!on.onForward} onClick={on.onForward} />
      {isLoading ? (
        <IconButton label="停止加载" icon={<X />} onClick={() => void commands.stop()} />
      ) : (
        <IconButton label="刷新" icon={<RotateCw />} disabled={!hasPage && !opened} onClick={reload} />
      )}
      <div className="mx-1 min-w-0 flex-1">
        <Combobox
          isQuiet
          suggestions={suggestions}
          onChoose={open}
          inputRef={inputRef}
          aria-label="网址"
          placeholder="输入网址，或搜索关键词"
          inputMode="url"
          value={typed ?? readableAddress(address)}
          onChange={setTyped}
          onFocus={(event) => event.currentTarget.select()}
          onKeyDown={(event) => {
            if (event.key !== "Escape" || event.nativeEvent.isComposing) return;
            event.stopPropagation();
            if (typed === null) on.onLeave();
            else setTyped(null);
          }}
          onBlur={() => setTyped(null)}
          trailing={
            <>
              {state.zoomFactor !== 1 && (
                <Tooltip text={[resetZoom.name, resetZoom.text].join(" ")}>
                  <Button kind="quiet" size="small" onClick={() => zoom(1)}>
                    {Math.round(state.zoomFactor * 100)}%
                  </Button>
                </Tooltip>
              )}
              {canBookmark && (
                <IconButton
                  size="small"
                  label={bookmark ? "取消收藏" : "收藏此页"}
                  icon={<Star className={bookmark ? "fill-current" : ""} />}
                  onClick={() => on.onBookmark(bookmark)}
                />
              )}
            </>
          }
        />
      </div>
      <Menu align="end" trigger={<IconButton label="更多" icon={<EllipsisVertical />} />}>
        <MenuItem icon={<Plus />} keys={shortcutOf("browser-new-page").keys} onSelect={on.onNewPage}>
          新建页面
        </MenuItem>
        <MenuItem icon={<Search />} keys={shortcutOf("file-find").keys} disabled={!hasPage} onSelect={on.onFind}>
          在网页中查找
        </MenuItem>
        <MenuItem icon={<Languages />} disabled={!isWebPage} onSelect={inPage(translation.run)}>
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
          onSelect={inPage(() => zoom(zoomedIn(state.zoomFactor)))}
        >
          放大
        </MenuItem>
        <MenuItem
          icon={<ZoomOut />}
          disabled={!hasPage}
          keys={shortcutOf("browser-zoom-out").keys}
          onSelect={inPage(() => zoom(zoomedOut(state.zoomFactor)))}
        >
          缩小
        </MenuItem>
        <MenuDivider />
        <MenuItem icon={<ExternalLink />} disabled={!isWebPage} onSelect={inPage(() => void commands.openInSystem())}>
          在系统浏览器中打开
        </MenuItem>
      </Menu>
      {(isLoading || translation.isBusy) && <BusyLine />}
    </form>
  );
}

/** Bookmarks first, each page once. */
function suggestionsOf({ bookmarks, recentHistory }: AddressBarProps["known"]): readonly Option[] {
  const visited = recentHistory.filter(({ url }) => !bookmarks.some((bookmark) => bookmark.url === url));
  return [...bookmarks, ...visited].map(({ title, url }) => ({
    value: url,
    label: title,
    description: readableAddress(url),
  }));
}
