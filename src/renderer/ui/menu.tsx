/*
 * Builds dropdown and context menus on Radix from one set of entries. Each menu hands its own
 * object down through `OpenMenu`, and the entries take from it the parts of the Radix family that
 * they stand in. A `MenuItem` only leaves its action with that object, which runs it once the menu
 * has closed; check and choice entries report their change directly.
 */
import { Check, ChevronRight, Circle } from "lucide-react";
import { ContextMenu as ContextRadix, DropdownMenu as DropdownRadix } from "radix-ui";
import { createContext, use, useState, type ReactElement, type ReactNode } from "react";
import { floatingSurface } from "./floating";
import { KeyHint } from "./key-hint";
import { Tooltip } from "./tooltip";

/**
 * Sets no greatest height, as the variable that holds it has another name in each kind of menu.
 */
const surface = `${floatingSurface} max-w-90 min-w-44 overflow-y-auto p-1`;
/**
 * Radix marks the entry under the pointer and the one reached by keys alike with
 * `data-highlighted`, so one colour serves both. The trigger of an open submenu keeps it through
 * `data-[state=open]`.
 */
const row =
  "flex min-h-7 cursor-default items-center gap-2 rounded-sm px-2 py-1 outline-none select-none data-disabled:pointer-events-none data-disabled:opacity-50 data-highlighted:bg-hover data-[state=open]:bg-hover";
const iconPlace = "flex w-4 shrink-0 justify-center *:size-4";

export { row as menuRow, surface as menuSurface };

/**
 * Both families name their parts alike, so an entry can take `Item` or `Sub` from either. The
 * variables for the free height and the origin of the animation differ.
 */
const dropdown = {
  parts: DropdownRadix,
  surface: `${surface} max-h-(--radix-dropdown-menu-content-available-height) origin-(--radix-dropdown-menu-content-transform-origin)`,
};
const context = {
  parts: ContextRadix,
  surface: `${surface} max-h-(--radix-context-menu-content-available-height) origin-(--radix-context-menu-content-transform-origin)`,
};

/**
 * What an entry does begins once the menu has gone and given the focus back, so that a dialog can return it there.
 */
function createOpenMenu(kind: typeof dropdown | typeof context) {
  // Set when an entry is selected. It stays empty when the menu is closed in another way, with
  // Escape for example, and then nothing runs.
  let chosen: (() => void) | undefined;
  return {
    kind,
    runAfterwards: (action: () => void) => void (chosen = action),
    onCloseAutoFocus() {
      // Radix moves the focus right after this handler returns. The microtask waits for that; a
      // direct call would let a dialog open first and then lose the focus to the trigger.
      if (chosen) queueMicrotask(chosen);
      // Otherwise the action would run again at the next closing, even without a choice.
      chosen = undefined;
    },
  };
}

/** Dropdown and context menus are made of the same entries; this tells an entry in which of them it stands. */
const OpenMenu = createContext(createOpenMenu(dropdown));

interface MenuProps {
  /** The button that opens it, or for a context menu the area that it belongs to. */
  trigger: ReactElement;
  children: ReactNode;
  onOpenChange?(isOpen: boolean): void;
}

/** A menu that a button opens. */
export function Menu({ trigger, children, align = "start", onOpenChange }: MenuProps & { align?: "start" | "end" }) {
  // One object for as long as the component lives: an action stored before a new render must still
  // be found when the menu closes.
  const [menu] = useState(() => createOpenMenu(dropdown));
  // Without `modal` the page around the open menu can still be scrolled and clicked.
  return (
    <DropdownRadix.Root modal={false} onOpenChange={onOpenChange}>
      <DropdownRadix.Trigger asChild>{trigger}</DropdownRadix.Trigger>
      <DropdownRadix.Portal>
        <DropdownRadix.Content
          align={align}
          sideOffset={4}
          collisionPadding={8}
          loop
          onCloseAutoFocus={menu.onCloseAutoFocus}
          className={dropdown.surface}
        >
          <OpenMenu value={menu}>{children}</OpenMenu>
        </DropdownRadix.Content>
      </DropdownRadix.Portal>
    </DropdownRadix.Root>
  );
}

/** A menu that a right click opens at the pointer. */
export function ContextMenu({ trigger, children, onOpenChange, isDisabled }: MenuProps & { isDisabled?: boolean }) {
  // The context parts have to match the root below, since Radix entries look for a root of their
  // own family. There is no `align` here, because the pointer decides the place.
  const [menu] = useState(() => createOpenMenu(context));
  return (
    <ContextRadix.Root onOpenChange={onOpenChange}>
      <ContextRadix.Trigger asChild disabled={isDisabled}>
        {trigger}
      </ContextRadix.Trigger>
      <ContextRadix.Portal>
        <ContextRadix.Content
          collisionPadding={8}
          loop
          onCloseAutoFocus={menu.onCloseAutoFocus}
          className={context.surface}
        >
          <OpenMenu value={menu}>{children}</OpenMenu>
        </ContextRadix.Content>
      </ContextRadix.Portal>
    </ContextRadix.Root>
  );
}

interface MenuItemProps {
  /**
   * Called after the menu has closed, not at the moment of the click.
   */
  onSelect(): void;
  icon?: ReactNode;
  /** The shortcut that does the same, as `KeyHint` takes it. */
  keys?: string;
  tone?: "neutral" | "danger";
  disabled?: boolean;
  children: ReactNode;
}

export function MenuItem({ onSelect, icon, keys, tone, disabled, children }: MenuItemProps) {
  const { kind, runAfterwards } = use(OpenMenu);
  const { Item } = kind.parts;
  // A dangerous entry leaves the muted colour off its icon, which then takes the red of the row.
  return (
    <Tooltip side="right">
      <Item
        disabled={disabled}
        onSelect={() => runAfterwards(onSelect)}
        className={tone === "danger" ? `${row} text-danger` : row}
      >
        {icon && <span className={tone === "danger" ? iconPlace : `${iconPlace} text-muted-foreground`}>{icon}</span>}
        <span className="min-w-0 flex-1 one-line">{children}</span>
        {keys && (
          <span className="ml-6">
            <KeyHint keys={keys} />
          </span>
        )}
      </Item>
    </Tooltip>
  );
}

interface MenuCheckItemProps {
  checked: boolean;
  onChange(checked: boolean): void;
  disabled?: boolean;
  /** Marks after the text, which stay when that is cut off. */
  trailing?: ReactNode;
  children: ReactNode;
}

/**
 * `onChange` goes straight to Radix and not through `runAfterwards`, so it is called before the
 * focus has gone back to the trigger.
 */
export function MenuCheckItem({ checked, onChange, disabled, trailing, children }: MenuCheckItemProps) {
  const { CheckboxItem, ItemIndicator } = use(OpenMenu).kind.parts;
  // The place for the tick is outside the indicator, which draws nothing while unchecked; so the
  // text does not shift when the tick comes and goes.
  return (
    <Tooltip side="right">
      <CheckboxItem checked={checked} onCheckedChange={onChange} disabled={disabled} className={row}>
        <span className={iconPlace}>
          <ItemIndicator>
            <Check className="size-4" />
          </ItemIndicator>
        </span>
        <span className="min-w-0 flex-1 one-line">{children}</span>
        {trailing}
      </CheckboxItem>
    </Tooltip>
  );
}

interface MenuChoiceProps<Value extends string> {
  value: Value;
  options: readonly {
    value: Value;
    label: string;
    icon?: ReactNode;
    /** Marks after the text, which stay when that is cut off. */
    trailing?: ReactNode;
  }[];
  onChange(value: Value): void;
}

/** A few entries of which one is chosen. */
export function MenuChoice<Value extends string>({ value, options, onChange }: MenuChoiceProps<Value>) {
  // Radix hands back a plain string. The cast below holds because the values of the radio items
  // come from `options`.
  const { RadioGroup, RadioItem, ItemIndicator } = use(OpenMenu).kind.parts;
  return (
    <RadioGroup value={value} onValueChange={(next) => onChange(next as Value)}>
      {options.map((option) => (
        <Tooltip key={option.value} side="right">
          <RadioItem value={option.value} className={row}>
            <span className={iconPlace}>
              <ItemIndicator className="flex items-center">
                <Circle className="size-2 fill-current" />
              </ItemIndicator>
            </span>
            {option.icon}
            <span className="min-w-0 flex-1 one-line">{option.label}</span>
            {option.trailing}
          </RadioItem>
        </Tooltip>
      ))}
    </RadioGroup>
  );
}

/**
 * Gives its children no `OpenMenu` of their own: an action chosen in here is left with the
 * outermost menu and runs when that one closes.
 */
export function SubMenu({ label, icon, children }: { label: string; icon?: ReactNode; children: ReactNode }) {
  const { parts, surface } = use(OpenMenu).kind;
  // The `alignOffset` of -4 makes up for the padding of the surface, so that the first entry
  // stands level with its trigger.
  return (
    <parts.Sub>
      <parts.SubTrigger className={row}>
        {icon && <span className={`${iconPlace} text-muted-foreground`}>{icon}</span>}
        <span className="min-w-0 flex-1 one-line">{label}</span>
        <ChevronRight className="size-4 text-muted-foreground" />
      </parts.SubTrigger>
      <parts.Portal>
        <parts.SubContent sideOffset={4} alignOffset={-4} collisionPadding={8} loop className={surface}>
          {children}
        </parts.SubContent>
      </parts.Portal>
    </parts.Sub>
  );
}

/**
 * A Radix label is no entry, so the arrow keys pass over it.
 */
export function MenuHeading({ children }: { children: ReactNode }) {
  const { Label } = use(OpenMenu).kind.parts;
  return <Label className="px-2 pt-1.5 pb-1 text-caption text-muted-foreground">{children}</Label>;
}

export function MenuDivider() {
  const { Separator } = use(OpenMenu).kind.parts;
  // The negative margin cancels the padding of the surface and lets the line run from edge to
  // edge.
  return <Separator className="-mx-1 my-1 h-px bg-border" />;
}
