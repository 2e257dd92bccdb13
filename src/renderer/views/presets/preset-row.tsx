/*
 * Draws one preset as a list row with name, description, marks, an optional switch and a menu. The
 * name is the real button, and its `after:` layer is stretched over the whole `relative` list
 * item, so a click anywhere opens the preset without nesting buttons. The switch and menu sit
 * later in the markup in a `relative` box of their own, which puts them above that layer and keeps
 * them clickable.
 */
import type { AgentPreset } from "@riziro/shared/presets";
import { Ellipsis } from "lucide-react";
import type { ReactNode } from "react";
import { Badge } from "../../ui/badge";
import { IconButton } from "../../ui/icon-button";
import { Menu } from "../../ui/menu";
import { Switch } from "../../ui/switch";

interface PresetRowProps {
  preset: AgentPreset;
  /**
   * Each text also serves as its React key, so the marks of one row must differ.
   */
  marks: readonly string[];
  isDefault: boolean;
  onOpen(): void;
  /** Without it the row has no switch. */
  toggle?: { isOn: boolean; isBusy: boolean; onChange(isOn: boolean): void };
  /** The entries of its menu. */
  children: ReactNode;
}

/** One preset. All of the row opens it, except for the switch and the menu. */
export function PresetRow({ preset, marks, isDefault, onOpen, toggle, children }: PresetRowProps) {
  // When the status is "invalid-base", the reason takes the place of the description and a badge
  // is added.
  const { name, description, migrationStatus, migrationReason } = preset;
  // Compared with false on purpose: a row without a switch gives undefined here and must not be
  // dimmed.
  const isOff = toggle?.isOn === false;
  return (
    <li className="relative flex items-center gap-3 px-4 py-3 transition-colors first:rounded-t-lg last:rounded-b-lg hover:bg-hover">
      <div className={`min-w-0 flex-1 ${isOff ? "opacity-60" : ""}`}>
        <div className="flex min-h-5 items-center gap-1.5">
          <button
            type="button"
            onClick={onOpen}
            className="min-w-0 text-left text-control font-medium outline-none after:absolute after:inset-0 after:rounded-lg focus-visible:after:outline-2 focus-visible:after:-outline-offset-2 focus-visible:after:outline-ring"
          >
            <span className="one-line">{name}</span>
          </button>
          {isDefault && <Badge tone="primary">默认</Badge>}
          {migrationStatus === "invalid-base" && <Badge tone="danger">继承的预设失效</Badge>}
        </div>
        <p className="mt-0.5 line-clamp-2 text-caption wrap-anywhere text-muted-foreground">
          {migrationStatus === "invalid-base" ? migrationReason : description || "暂无描述"}
        </p>
        {marks.length > 0 && (
          <p className="mt-1.5 flex flex-wrap gap-1">
            {marks.map((mark) => (
              <Badge key={mark}>{mark}</Badge>
            ))}
          </p>
        )}
      </div>
      <div className="relative flex shrink-0 items-center gap-2">
        {toggle && (
          <Switch
            aria-label={`在当前工作区启用${name}`}
            checked={toggle.isOn}
            isBusy={toggle.isBusy}
            onChange={toggle.onChange}
          />
        )}
        <Menu align="end" trigger={<IconButton label={`${name}的更多操作`} icon={<Ellipsis />} />}>
          {children}
        </Menu>
      </div>
    </li>
  );
}
