/*
 * Draws a row of tabs with a search box and, below it, the panel of the chosen tab. Which tab is
 * open lives in a shared atom, so it outlasts this component and is the same for each place that
 * mounts it, while the search text is local. The toolbar also offers an empty element through
 * `SectionActionsPlace`, into which the open panel can put its buttons by way of a portal.
 */
import { useAtom } from "jotai";
import { useState, type KeyboardEvent, type ReactNode } from "react";
import { capabilityDomainAtom } from "../../state";
import { FullScreenBody, FullScreenSearchBox, FullScreenToolbar } from "../frame";
import { SectionActionsPlace } from "../sharing";

interface CapabilityDomain {
  value: "skills" | "presets" | "mcp";
  label: string;
  icon: ReactNode;
  count?: number | undefined;
  searchLabel: string;
  render(search: string): ReactNode;
}

/** The kinds of things that agents can be given, of which one shows. */
export function CapabilityDomains({ label, domains }: { label: string; domains: readonly CapabilityDomain[] }) {
  const [chosen, choose] = useAtom(capabilityDomainAtom);
  const [search, setSearch] = useState("");
  // State and not a ref, because the element exists only after the first commit: setting it
  // renders again and passes it on through the context. Until then the place is null and
  // `SectionActions` draws nothing.
  const [actionsPlace, setActionsPlace] = useState<HTMLElement | null>(null);
  // Falls back to the first tab when the chosen one is not on offer, so `domains` must not be
  // empty.
  const domain = domains.find(({ value }) => value === chosen) ?? domains[0]!;

  function open(value: CapabilityDomain["value"]): void {
    choose(value);
    // A search belongs to the tab in which it was typed.
    setSearch("");
  }
  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const place = domains.indexOf(domain);
    // With three tabs, ArrowRight on the last gives 3, and 3 % 3 is 0, the first. ArrowLeft on the
    // first gives -1, which `%` leaves as -1 and `at` reads as the last, just as for End.
    const next = { ArrowRight: place + 1, ArrowLeft: place - 1, Home: 0, End: -1 }[event.key];
    // Compared with undefined because 0 is a valid place.
    if (next === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    const { value } = domains.at(next % domains.length)!;
    open(value);
    // The tabs are all in the page already, so the new one can take the focus before the next
    // render, even while its `tabIndex` is still -1.
    event.currentTarget.querySelector<HTMLElement>(`[data-agent-skill-tab="${value}"]`)?.focus();
  }
  return (
    <SectionActionsPlace value={actionsPlace}>
      <FullScreenToolbar>
        <div role="tablist" aria-label={label} onKeyDown={onKeyDown} className="flex flex-wrap gap-1">
          {domains.map(({ value, label, icon, count }) => (
            <button
              key={value}
              type="button"
              role="tab"
              data-agent-skill-tab={value}
              aria-selected={value === domain.value}
              tabIndex={value === domain.value ? 0 : -1}
              onClick={() => open(value)}
              className="flex h-8 items-center gap-1.5 rounded-md px-2.5 text-control text-muted-foreground transition-colors *:[svg]:size-4 hover:bg-hover hover:text-foreground aria-selected:bg-selected aria-selected:font-medium aria-selected:text-foreground"
            >
              {icon}
              {label}
              {count !== undefined && (
                <span className="text-caption font-normal text-muted-foreground tabular-nums">{count}</span>
              )}
            </button>
          ))}
        </div>
        <div className="ml-auto flex flex-wrap items-center justify-end gap-2">
          <FullScreenSearchBox
            value={search}
            onChange={setSearch}
            placeholder={domain.searchLabel}
            searchId="agent-skills"
          />
          <div ref={setActionsPlace} className="flex flex-wrap gap-2" />
        </div>
      </FullScreenToolbar>
      <FullScreenBody scroll>
        <div key={domain.value} role="tabpanel" aria-label={domain.label}>
          {domain.render(search)}
        </div>
      </FullScreenBody>
    </SectionActionsPlace>
  );
}
