/*
 * Shows a row of tabs above a single panel. The choice lives with the caller: a press reports the
 * new value through `onChange`, and the caller answers with that `value` and the matching
 * `children`.
 */
import { Tabs as Radix } from "radix-ui";
import type { ReactNode } from "react";

interface TabsProps<Value extends string> {
  label: string;
  /**
   * Each value must occur once, as it is both the React key and what tells the tabs apart.
   */
  tabs: readonly { value: Value; label: string; icon?: ReactNode }[];
  value: Value;
  onChange(value: Value): void;
  /** What the chosen tab shows. */
  children: ReactNode;
}

/** Views of one thing, of which one shows. */
export function Tabs<Value extends string>({ label, tabs, value, onChange, children }: TabsProps<Value>) {
  // Radix hands back a plain string; the cast holds because each trigger takes its value from
  // `tabs`. The panel carries the current value, so it counts as the active one whichever tab is
  // chosen.
  return (
    <Radix.Root value={value} onValueChange={(next) => onChange(next as Value)} className="flex min-h-0 flex-col">
      <Radix.List
        aria-label={label}
        className="flex shrink-0 gap-1 overflow-x-auto shadow-[inset_0_-1px_0_hsl(var(--border))]"
      >
        {tabs.map((tab) => (
          <Radix.Trigger
            key={tab.value}
            value={tab.value}
            className="group shrink-0 border-b-2 border-transparent py-1 text-control text-muted-foreground outline-none hover:text-foreground data-[state=active]:border-primary data-[state=active]:font-medium data-[state=active]:text-foreground"
          >
            <span className="flex items-center gap-1.5 rounded-sm px-2 py-1 transition-colors *:[svg]:size-4 group-hover:bg-hover group-focus-visible:outline-2 group-focus-visible:-outline-offset-2 group-focus-visible:outline-ring">
              {tab.icon}
              {tab.label}
            </span>
          </Radix.Trigger>
        ))}
      </Radix.List>
      <Radix.Content value={value} className="min-h-0 flex-1 pt-4">
        {children}
      </Radix.Content>
    </Radix.Root>
  );
}
