/*
 * Renders the controls that take tools away from an agent: base tools one by one, tool groups as a
 * whole, and the single tools of a group as chips. The state lives in the form above. Each click
 * builds a whole new list from `values` and hands it up through `onChange` as a partial change.
 * What the inherited bases have disabled is merged in for display and locks the matching control,
 * but is not written into the form's lists. Base tools and single group tools share
 * `disabledTools`, while groups are kept in `disabledToolGroups`.
 */
import { type AgentPreset } from "@riziro/shared/presets";
import { BASE_TOOLS, TOOL_GROUPS, type ToolGroup, type ToolRisk } from "@riziro/shared/product-tools";
import { Disclosure } from "../../../ui/disclosure";
import { Switch } from "../../../ui/switch";
import { Chip } from "./chip";
import type { PresetFormValues } from "./form-values";

const riskWords: Record<ToolRisk, string> = {
  read: "只读",
  write: "会写入",
  external: "影响外部或产生费用",
  destructive: "可能无法恢复",
};
/**
 * Leaves the given list untouched, because it belongs to the form's current values. With ["a",
 * "b"], toggling "b" gives ["a"] and toggling "c" gives ["a", "b", "c"].
 */
const toggled = (list: readonly string[], value: string) =>
  list.includes(value) ? list.filter((other) => other !== value) : [...list, value];

type Trimmed = Pick<PresetFormValues, "disabledTools" | "disabledToolGroups">;

interface TrimRowProps {
  values: Trimmed;
  /** What the preset's bases have switched off stays off. */
  inherited: Partial<AgentPreset>;
  /** It can only be looked at, the tools of each group too. */
  isFixed: boolean;
  onChange(change: Partial<Trimmed>): void;
}

/** What an agent can use under the preset. */
export function ToolTrimming(props: TrimRowProps) {
  const { values, inherited, isFixed, onChange } = props;
  return (
    <div className="flex flex-col gap-2">
      <p className="text-caption text-muted-foreground">
        关掉开关，Agent 就用不了对应的工具。读写文件和向你提问始终保留。
      </p>
      <ul className="divide-y divide-border rounded-lg border border-border">
        {BASE_TOOLS.map(({ name, label, hint }) => (
          <li key={name}>
            <TrimHeading
              label={label}
              hint={hint}
              isOff={values.disabledTools.includes(name)}
              offBy={inherited.disabledTools?.includes(name) ? inherited.name : undefined}
              isFixed={isFixed}
              onToggle={() => onChange({ disabledTools: toggled(values.disabledTools, name) })}
            />
          </li>
        ))}
        {TOOL_GROUPS.map((group) => (
          <ToolGroupTrimRow key={group.id} group={group} {...props} />
        ))}
      </ul>
    </div>
  );
}

function ToolGroupTrimRow({ group, values, inherited, isFixed, onChange }: TrimRowProps & { group: ToolGroup }) {
  const { id, label, hint, tools } = group;
  const { disabledToolGroups, disabledTools } = values;
  // The comparison turns the undefined of a missing inherited list into a plain false.
  const isOffBelow = inherited.disabledToolGroups?.includes(id) === true;
  // While the group is off its single tools are hidden, but their entries in `disabledTools` stay
  // and show again once the group is switched back on.
  const isOff = isOffBelow || disabledToolGroups.includes(id);
  const offBelow = inherited.disabledTools ?? [];
  // Runs over the group's own tools, so names from other groups or base tools in the shared list
  // don't count, and a tool disabled in both places counts once. With tools a, b, c, own list [a]
  // and inherited [a, b], the title says 2 / 3.
  const offCount = tools.filter(({ name }) => disabledTools.includes(name) || offBelow.includes(name)).length;
  return (
    <li>
      <TrimHeading
        label={label}
        hint={hint}
        isOff={isOff}
        offBy={isOffBelow ? inherited.name : undefined}
        isFixed={isFixed}
        onToggle={() => onChange({ disabledToolGroups: toggled(disabledToolGroups, id) })}
      />
      {!isOff && (
        <div className="px-3 pb-2">
          <Disclosure title={`单工具裁剪（已禁 ${offCount} / ${tools.length}）`}>
            <div className="flex flex-wrap gap-1.5 pb-1">
              {tools.map((tool) => (
                <Chip
                  key={tool.name}
                  label={tool.label}
                  tooltip={
                    offBelow.includes(tool.name)
                      ? `已由“${inherited.name}”停用`
                      : `${tool.label}：${tool.hint}；风险：${riskWords[tool.risk]}`
                  }
                  isMarked={!disabledTools.includes(tool.name) && !offBelow.includes(tool.name)}
                  isFixed={isFixed || offBelow.includes(tool.name)}
                  onClick={() => onChange({ disabledTools: toggled(disabledTools, tool.name) })}
                />
              ))}
            </div>
          </Disclosure>
        </div>
      )}
    </li>
  );
}

interface TrimHeadingProps {
  label: string;
  hint: string;
  isOff: boolean;
  /** The preset below that has switched it off for good. */
  offBy: string | undefined;
  isFixed: boolean;
  onToggle(): void;
}

function TrimHeading({ label, hint, isOff: isOffHere, offBy, isFixed, onToggle }: TrimHeadingProps) {
  // Rows of base tools pass only the form's own state as `isOff` and the inherited one through
  // `offBy`, so the two are joined here. Without this an inherited base tool would show as
  // switched on.
  const isOff = isOffHere || offBy !== undefined;
  return (
    <div className="flex items-center gap-3 px-3 py-2">
      <div className="min-w-0 flex-1">
        <p className={`text-control ${isOff ? "text-muted-foreground" : ""}`}>{label}</p>
        <p className="text-caption wrap-anywhere text-muted-foreground">
          {offBy === undefined ? hint : `已由“${offBy}”停用`}
        </p>
      </div>
      <Switch aria-label={label} checked={!isOff} disabled={isFixed || offBy !== undefined} onChange={onToggle} />
    </div>
  );
}
