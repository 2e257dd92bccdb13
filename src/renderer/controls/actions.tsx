import { Fragment, useEffect, useEffectEvent, type ReactNode } from "react";
import { onShortcut, shortcutOf, type ShortcutId } from "../state/keys";
import { MenuDivider, MenuItem, SubMenu } from "../ui/menu";

/** One thing that can be done with a row or a tab. Its menus and its keys read it from one table. */
export type Action<Subject> = {
  label: string | ((subject: Subject) => string);
  icon?(subject: Subject): ReactNode;
  /** The key that does it with what is in front. */
  shortcut?: ShortcutId;
  tone?: "danger";
  /** Whether it is offered at all; always, when absent. */
  applies?(subject: Subject): boolean;
  isDisabled?(subject: Subject): boolean;
} & ({ run(subject: Subject): void } | { choices(subject: Subject): ReactNode });

/** In the order of the menu, which draws a line between two groups. */
export type ActionGroups<Subject> = readonly (readonly Action<Subject>[])[];

interface ActionItemsProps<Subject> {
  actions: ActionGroups<Subject>;
  subject: Subject;
  /** The keys would do the same. */
  showsKeys?: boolean;
}

/** The entries of a menu. */
export function ActionItems<Subject>({ actions, subject, showsKeys = false }: ActionItemsProps<Subject>) {
  const offered = actions
    .map((group) => group.filter(({ applies }) => applies?.(subject) ?? true))
    .filter((group) => group.length > 0);
  return offered.map((group, place) => (
    <Fragment key={place}>
      {place > 0 && <MenuDivider />}
      {group.map((action) => {
        const { label, icon, shortcut, tone, isDisabled } = action;
        const text = typeof label === "string" ? label : label(subject);
        if ("choices" in action) {
          return (
            <SubMenu key={text} label={text} icon={icon?.(subject)}>
              {action.choices(subject)}
            </SubMenu>
          );
        }
        return (
          <MenuItem
            key={text}
            icon={icon?.(subject)}
            keys={showsKeys && shortcut ? shortcutOf(shortcut).keys : undefined}
            tone={tone}
            disabled={isDisabled?.(subject)}
            onSelect={() => action.run(subject)}
          >
            {text}
          </MenuItem>
        );
      })}
    </Fragment>
  ));
}

/** While the view is there, keys do what its table says, with what `findSubject` finds. */
export function useActionKeys<Subject>(actions: ActionGroups<Subject>, findSubject: () => Subject | undefined): void {
  const run = useEffectEvent((action: Action<Subject>) => {
    const subject = findSubject();
    if (!subject || action.applies?.(subject) === false || action.isDisabled?.(subject)) return;
    if ("run" in action) action.run(subject);
  });
  useEffect(() => {
    const ends = actions
      .flat()
      .flatMap((action) => (action.shortcut ? [onShortcut(action.shortcut, () => run(action))] : []));
    return () => ends.forEach((end) => end());
  }, [actions]);
}
