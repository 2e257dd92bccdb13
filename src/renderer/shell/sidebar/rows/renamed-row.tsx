/*
 * Shows a title field in place of a row and clears the shared renaming state when the field
 * reports its end.
 */
import { useSetAtom } from "jotai";
import type { ComponentProps } from "react";
import { TitleField } from "../../tabs";
import { renamedRowAtom, type ListName } from "../sidebar-atoms";
import { focusRow } from "./row-focus";

/**
 * The end belongs to this component, so callers cannot pass their own.
 */
type RenamedRowProps = Omit<ComponentProps<typeof TitleField>, "onEnd"> & { list: ListName; id: string };

/** Stands in a row's place while its name is written. */
export function RenamedRow({ list, id, ...field }: RenamedRowProps) {
  const setRenamed = useSetAtom(renamedRowAtom);
  function end(isByKey: boolean) {
    setRenamed(null);
    // Waits a frame, since the row to be focused is drawn again only after the state is cleared.
    if (isByKey) requestAnimationFrame(() => focusRow(list, id));
  }
  return (
    <div data-row>
      <TitleField {...field} onEnd={end} />
    </div>
  );
}
