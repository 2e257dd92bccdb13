/*
 * Lets a person pick a provider from tiles, by a search or by pasting a service's address. The
 * query decides what is found: an address is compared by host, other text goes through
 * findOptions, and when nothing matches, the general providers stand in. The found options are
 * then shown by group. Keys pressed in the search field lead to the first tile or choose it, and
 * within the tiles the arrow keys move the focus by their position on the screen.
 */
import type { ProviderId } from "@riziro/shared/providers";
import { useAtomValue } from "jotai";
import { useRef, useState, type KeyboardEvent } from "react";
import { findOptions, type Option } from "../../../ui/option";
import { SearchField } from "../../../ui/search-field";
import { Tooltip } from "../../../ui/tooltip";
import { channelHomeAtom } from "../channel-home";
import { addressIn, isAddressOf } from "./pasted-address";
import { providerOptionsOf } from "./provider-options";

interface ProviderChooserProps {
  /** The search takes the focus, because the user has asked for this. */
  isWanted: boolean;
  /** What the search begins with. */
  query?: string | undefined;
  /** `address` was pasted into the search, and is none that the provider has anyway. */
  onChoose(provider: ProviderId, address?: string): void;
}

/** For any service that nobody knows here by name, or whose address was pasted into the search. */
const forAnyService: readonly ProviderId[] = ["custom", "openai-responses", "anthropic-compatible"];

/** All providers at one glance. Enter takes the first that is shown. */
export function ProviderChooser({ isWanted, query: wanted = "", onChoose }: ProviderChooserProps) {
  // The prop only gives the first value; a later change of it does not replace what has been
  // typed.
  const [query, setQuery] = useState(wanted);
  const tiles = useRef<HTMLDivElement>(null);
  const options = providerOptionsOf(useAtomValue(channelHomeAtom));
  const address = addressIn(query);
  const matching = address ? options.filter(({ value }) => isAddressOf(value, address)) : findOptions(options, query);
  const choose = (provider: ProviderId) =>
    onChoose(provider, address && !isAddressOf(provider, address) ? address : undefined);
  const isUnknown = matching.length === 0;
  const found = isUnknown ? options.filter(({ value }) => forAnyService.includes(value)) : matching;
  // The set keeps the order of first appearance, so the group of found[0] comes first and found[0]
  // is its first tile. Enter and Tab rely on this to reach the tile shown at the top.
  const groups = [...new Set(found.map(({ group }) => group!))];

  function onSearchKey(event: KeyboardEvent) {
    // While an input method is composing, Enter confirms its text and must not choose a provider.
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter" && found[0]) choose(found[0].value);
    else if (event.key === "ArrowDown") tiles.current?.querySelector("button")?.focus();
    else return;
    // Reached only for the keys handled above; typing and other keys keep their usual effect.
    event.preventDefault();
  }

  return (
    <div className="flex flex-col gap-4">
      <SearchField label="搜索供应商" value={query} onChange={setQuery} onKeyDown={onSearchKey} autoFocus={isWanted} />
      <p role="status" className="sr-only">
        {query.trim() && !isUnknown && `${found.length} 个供应商`}
      </p>
      {isUnknown && (
        <p role="status" className="text-control wrap-anywhere text-muted-foreground">
          没有找到「{query.trim()}」。支持 OpenAI 或 Anthropic 协议的服务都可以这样添加：
        </p>
      )}
      <div
        ref={tiles}
        role="toolbar"
        aria-label="供应商，用方向键选择"
        onKeyDown={moveBetweenTiles}
        className="flex flex-col gap-4"
      >
        {groups.map((group) => (
          <section key={group} aria-label={group} className="flex flex-col gap-2">
            <h3 className="text-caption text-muted-foreground">{group}</h3>
            <div className="grid grid-cols-[repeat(auto-fill,minmax(--spacing(50),1fr))] gap-2">
              {found
                .filter((option) => option.group === group)
                .map((option) => (
                  <ProviderTile
                    key={option.value}
                    option={option}
                    isEntrance={option === found[0]}
                    onChoose={() => choose(option.value)}
                  />
                ))}
            </div>
          </section>
        ))}
      </div>
    </div>
  );
}

interface ProviderTileProps {
  option: Option;
  /** The one that Tab leads to; from there the arrow keys lead on. */
  isEntrance: boolean;
  onChoose(): void;
}

/**
 * Only the entrance can be reached with Tab, so the whole toolbar is one stop, however many tiles
 * it shows.
 */
function ProviderTile({ option, isEntrance, onChoose }: ProviderTileProps) {
  return (
    <Tooltip>
      <button
        type="button"
        tabIndex={isEntrance ? 0 : -1}
        onClick={onChoose}
        className="flex h-11 min-w-0 items-center gap-2.5 rounded-md border border-border bg-card px-3 text-left text-control transition-colors hover:bg-hover active:bg-pressed"
      >
        <span className="flex shrink-0 *:size-5">{option.icon}</span>
        <span className="min-w-0 one-line">{option.label}</span>
      </button>
    </Tooltip>
  );
}

/** Left and right go through the tiles in order; up and down to the next one that lies above or below. */
function moveBetweenTiles(event: KeyboardEvent<HTMLElement>) {
  const tiles = [...event.currentTarget.querySelectorAll("button")];
  const from = tiles.indexOf(event.target as HTMLButtonElement);
  if (from < 0) return;
  // Also -1 for keys that are no arrows; the check below returns before that matters.
  const step = event.key === "ArrowRight" || event.key === "ArrowDown" ? 1 : -1;
  const isVertical = event.key === "ArrowDown" || event.key === "ArrowUp";
  if (!isVertical && event.key !== "ArrowLeft" && event.key !== "ArrowRight") return;
  event.preventDefault();
  const { left, width, top } = tiles[from]!.getBoundingClientRect();
  // A tile counts as in the same column when its left edge is less than half a width away. The
  // product with step tests the direction: going up from top 160 to a tile at 100 gives -60 * -1 =
  // 60, which passes.
  const isBelowOrAbove = (tile: HTMLElement) => {
    const other = tile.getBoundingClientRect();
    return Math.abs(other.left - left) < width / 2 && (other.top - top) * step > 0;
  };
  // Ordered from the nearest tile outwards, which is why the part before is reversed: find then
  // stops at the closest row. At an edge there is no match and the focus stays.
  const inOrder = step > 0 ? tiles.slice(from + 1) : tiles.slice(0, from).reverse();
  (isVertical ? inOrder.find(isBelowOrAbove) : inOrder[0])?.focus();
}
