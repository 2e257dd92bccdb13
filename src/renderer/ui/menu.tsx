import { Check, ChevronRight, Circle } from "lucide-react";
import { ContextMenu as ContextRadix, DropdownMenu as DropdownRadix } from "radix-ui";
import { createContext, use, type ReactElement, type ReactNode } from "react";
import { KeyHint } from "./key-hint";

const surface =
  "z-50 max-h-(--menu-height) min-w-44 overflow-y-auto rounded-lg bg-popover p-1 text-control text-foreground shadow-floating animate-appear";
const row =
  "flex min-h-7 cursor-default items-center gap-2 rounded-sm px-2 py-1 outline-none select-none data-disabled:pointer-events-none data-disabled:opacity-50 data-highlighted:bg-hover data-[state=open]:bg-hover";

/** Both menus are made of the same entries; this tells an entry in which of them it stands. */
const MenuKind = createContext<typeof DropdownRadix | typeof ContextRadix>(DropdownRadix);

interface MenuProps {
  /** The button that opens it, or for a context menu the area that it belongs to. */
  trigger: ReactElement;
  children: ReactNode;
  onOpenChange?(isOpen: boolean): void;
}

/** A menu that a button opens. */
export function Menu({ trigger, children, align = "start", onOpenChange }: MenuProps & { align?: "start" | "end" }) {
  return (
    <DropdownRadix.Root modal={false} onOpenChange={onOpenChange}>
      <DropdownRadix.Trigger asChild>{trigger}</DropdownRadix.Trigger>
      <DropdownRadix.Portal>
        <DropdownRadix.Content
          align={align}
          sideOffset={4}
          collisionPadding={8}
          loop
          className={`${surface} [--menu-height:var(--radix-dropdown-menu-content-available-height)]`}
        >
          <MenuKind value={DropdownRadix}>{children}</MenuKind>
        </DropdownRadix.Content>
      </DropdownRadix.Portal>
    </DropdownRadix.Root>
  );
}

/** A menu that a right click opens at the pointer. */
export function ContextMenu({ trigger, children, onOpenChange }: MenuProps) {
  return (
    <ContextRadix.Root onOpenChange={onOpenChange}>
      <ContextRadix.Trigger asChild>{trigger}</ContextRadix.Trigger>
      <ContextRadix.Portal>
        <ContextRadix.Content
          collisionPadding={8}
          loop
          className={`${surface} [--menu-height:var(--radix-context-menu-content-available-height)]`}
        >
          <MenuKind value={ContextRadix}>{children}</MenuKind>
        </ContextRadix.Content>
      </ContextRadix.Portal>
    </ContextRadix.Root>
  );
}

interface MenuItemProps {
  onSelect(): void;
  icon?: ReactNode;
  /** The shortcut that does the same, as `KeyHint` takes it. */
  keys?: string;
  tone?: "neutral" | "danger";
  disabled?: boolean;
  children: ReactNode;
}

export function MenuItem({ onSelect, icon, keys, tone, disabled, children }: MenuItemProps) {
  const { Item } = use(MenuKind);
  return (
    <Item disabled={disabled} onSelect={onSelect} className={tone === "danger" ? `${row} text-danger` : row}>
      {icon && <span className={tone === "danger" ? iconPlace : `${iconPlace} text-muted-foreground`}>{icon}</span>}
      <span className="min-w-0 flex-1 truncate">{children}</span>
      {keys && <KeyHint keys={keys} />}
    </Item>
  );
}

const iconPlace = "flex w-4 shrink-0 justify-center *:size-4";

interface MenuCheckItemProps {
  checked: boolean;
  onChange(checked: boolean): void;
  disabled?: boolean;
  children: ReactNode;
}

export function MenuCheckItem({ checked, onChange, disabled, children }: MenuCheckItemProps) {
  const { CheckboxItem, ItemIndicator } = use(MenuKind);
  return (
    <CheckboxItem checked={checked} onCheckedChange={onChange} disabled={disabled} className={row}>
      <span className={iconPlace}>
        <ItemIndicator>
          <Check className="size-4" />
        </ItemIndicator>
      </span>
      <span className="min-w-0 flex-1 truncate">{children}</span>
    </CheckboxItem>
  );
}

interface MenuChoiceProps<Value extends string> {
  value: Value;
  options: readonly { value: Value; label: string }[];
  onChange(value: Value): void;
}

/** A few entries of which one is chosen. */
export function MenuChoice<Value extends string>({ value, options, onChange }: MenuChoiceProps<Value>) {
  const { RadioGroup, RadioItem, ItemIndicator } = use(MenuKind);
  return (
    <RadioGroup value={value} onValueChange={(next) => onChange(next as Value)}>
      {options.map((option) => (
        <RadioItem key={option.value} value={option.value} className={row}>
          <span className={iconPlace}>
            <ItemIndicator className="flex items-center">
              <Circle className="size-2 fill-current" />
            </ItemIndicator>
          </span>
          <span className="min-w-0 flex-1 truncate">{option.label}</span>
        </RadioItem>
      ))}
    </RadioGroup>
  );
}

export function SubMenu({ label, icon, children }: { label: string; icon?: ReactNode; children: ReactNode }) {
  const kind = use(MenuKind);
  return (
    <kind.Sub>
      <kind.SubTrigger className={row}>
        {icon && <span className={`${iconPlace} text-muted-foreground`}>{icon}</span>}
        <span className="min-w-0 flex-1 truncate">{label}</span>
        <ChevronRight className="size-4 text-muted-foreground" />
      </kind.SubTrigger>
      <kind.Portal>
        <kind.SubContent
          sideOffset={4}
          collisionPadding={8}
          loop
          className={`${surface} [--menu-height:var(--radix-popper-available-height)]`}
        >
          {children}
        </kind.SubContent>
      </kind.Portal>
    </kind.Sub>
  );
}

export function MenuHeading({ children }: { children: ReactNode }) {
  const { Label } = use(MenuKind);
  return <Label className="px-2 pt-1.5 pb-1 text-caption text-muted-foreground">{children}</Label>;
}

export function MenuDivider() {
  const { Separator } = use(MenuKind);
  return <Separator className="-mx-1 my-1 h-px bg-border" />;
}
