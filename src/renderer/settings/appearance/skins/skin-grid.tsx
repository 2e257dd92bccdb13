/*
 * Shows a titled group of skins as cards that can be chosen and, where the caller allows it,
 * deleted. The section handles the heading and the empty case and hands the rest of its props on
 * to each card. It holds no state: the caller says which skin is in use and carries out what the
 * callbacks ask for.
 */
import type { SkinInfo } from "@riziro/shared/messages";
import { Check, Trash2 } from "lucide-react";
import { useId, type ReactNode } from "react";
import { IconButton } from "../../../ui/icon-button";
import { SkinPreviewThumbnail } from "./skin-preview";

interface SkinGridSectionProps {
  title: string;
  skins: readonly SkinInfo[];
  /** The skin that the windows wear. */
  usedId: string | null;
  /**
   * Blocks choosing and deleting on all cards of the section at once.
   */
  isDisabled: boolean;
  onSelect(id: string): void;
  /**
   * Left out for skins that can't be deleted; the cards then have no delete button.
   */
  onDelete?(skin: SkinInfo): void;
  /**
   * Shown in place of the grid when there are no skins; without it only the title remains.
   */
  empty?: ReactNode;
}

/**
 * `card` gathers what is left of the props, so a prop added for the cards needs no change here,
 * only in SkinCardProps.
 */
export function SkinGridSection({ title, skins, empty, ...card }: SkinGridSectionProps) {
  // Ties the section to its heading, and stays unique when several sections are on the page.
  const id = useId();
  return (
    <section aria-labelledby={id} className="flex flex-col gap-2">
      <h4 id={id} className="text-caption font-medium text-muted-foreground">
        {title}
      </h4>
      {skins.length === 0 ? (
        empty
      ) : (
        <ul className="grid grid-cols-[repeat(auto-fill,minmax(152px,1fr))] gap-3">
          {skins.map((skin) => (
            <li key={skin.id} className="group relative min-w-0">
              <SkinCard skin={skin} {...card} />
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}

type SkinCardProps = { skin: SkinInfo } & Pick<SkinGridSectionProps, "usedId" | "isDisabled" | "onSelect" | "onDelete">;

/**
 * The delete button lies beside the main button and not in it, since HTML doesn't allow a button
 * within a button. It is hidden by opacity alone, so it can still take the keyboard focus, which
 * then reveals it.
 */
function SkinCard({ skin, usedId, isDisabled, onSelect, onDelete }: SkinCardProps) {
  // With usedId null no card is marked. A skin in use can't be deleted; its tooltip asks the
  // person to switch first.
  const isUsed = skin.id === usedId;
  // An empty author falls through as well as a missing one, because of || instead of ??.
  const origin = skin.author || (skin.builtin ? "Riziro 内置" : "本地皮肤");
  return (
    <>
      <button
        type="button"
        aria-label={`使用皮肤 ${skin.name}`}
        aria-pressed={isUsed}
        disabled={isDisabled}
        title={skin.tooltip ?? skin.description}
        onClick={() => onSelect(skin.id)}
        className="flex w-full flex-col overflow-hidden rounded-md bg-field text-left ring-1 ring-line transition-shadow disabled:opacity-60 aria-pressed:ring-2 aria-pressed:ring-primary live:hover:ring-outline live:aria-pressed:hover:ring-primary"
      >
        <SkinPreviewThumbnail key={skin.id} skin={skin} />
        <span className="flex w-full flex-col gap-2 px-2.5 py-2.5">
          <span className="flex items-center gap-1">
            <span className="min-w-0 flex-1 text-control font-medium one-line">{skin.name}</span>
            {isUsed && <Check aria-hidden className="-my-1 size-4 shrink-0 text-primary" />}
          </span>
          <span className="text-caption text-muted-foreground one-line">
            {origin} · {skin.tone === "dark" ? "深色" : "浅色"}
          </span>
        </span>
      </button>
      {onDelete && (
        <span className="absolute top-1 right-1 flex rounded-sm bg-popover opacity-0 shadow-raised transition-opacity group-focus-within:opacity-100 group-hover:opacity-100">
          <IconButton
            size="small"
            tone="danger"
            label={`删除皮肤 ${skin.name}`}
            tooltip={isUsed ? "请先切换主题再删除" : "删除皮肤"}
            icon={<Trash2 />}
            disabled={isDisabled || isUsed}
            onClick={() => onDelete(skin)}
          />
        </span>
      )}
    </>
  );
}
