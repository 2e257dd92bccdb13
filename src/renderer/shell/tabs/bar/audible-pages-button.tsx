/*
 * Shows nothing while no page is audible, leads straight to the page if there is one, and opens a
 * menu to choose from if there are several.
 */
import { useAtomValue, useStore } from "jotai";
import { Volume2 } from "lucide-react";
import { activateTab, audiblePagesAtom } from "../../../state";
import { IconButton } from "../../../ui/icon-button";
import { Menu, MenuHeading, MenuItem } from "../../../ui/menu";

/** Leads to pages that can be heard and not be seen. */
export function AudiblePagesButton() {
  const store = useStore();
  const pages = useAtomValue(audiblePagesAtom);
  const [first] = pages;
  if (!first) return null;
  // As the trigger of the menu the button gets no onClick of its own, so the property is left out
  // and not passed as undefined.
  const button = (label: string, onClick?: () => void) => (
    <IconButton label={label} tooltipSide="bottom" icon={<Volume2 />} {...(onClick && { onClick })} />
  );
  if (pages.length === 1) {
    return button(`前往正在发声的页面：${first.label}`, () => activateTab(store, first.tab));
  }
  return (
    <Menu align="end" trigger={button(`选择正在发声的页面（${pages.length} 个）`)}>
      <MenuHeading>正在发声的页面</MenuHeading>
      {pages.map(({ tab, label }) => (
        <MenuItem key={tab.id} onSelect={() => activateTab(store, tab)}>
          {label}
        </MenuItem>
      ))}
    </Menu>
  );
}
