/*
 * Finds the tab by its id at each change of the tabs and draws the view that its kind names. A
 * view that is still loading gives way to a notice, and one that throws is caught around that.
 */
import { useAtomValue } from "jotai";
import { Suspense } from "react";
import { tabsAtom } from "../../../state";
import { OpeningNotice } from "../../../ui/opening-notice";
import { tabKinds } from "../tab-kinds";
import { TabErrorBoundary } from "./tab-error-boundary";

export function TabContent({ tabId }: { tabId: string }) {
  const tab = useAtomValue(tabsAtom).find(({ id }) => id === tabId);
  if (!tab) return <p className="grid h-full place-items-center text-muted-foreground">标签页不存在</p>;
  const { View } = tabKinds[tab.type];
  // Another tab begins anew: neither an error nor a scroll position carries over.
  return (
    <TabErrorBoundary key={tab.id}>
      <Suspense fallback={<OpeningNotice />}>
        <View tab={tab} />
      </Suspense>
    </TabErrorBoundary>
  );
}
