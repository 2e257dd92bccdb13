/** What does something at a press. */
export const PRESSABLE =
  "a, button, select, summary, input, [role=button], [role=checkbox], [role=link], [role=menuitem], [role=option], [role=radio], [role=slider], [role=switch], [role=tab], [role=treeitem]";
