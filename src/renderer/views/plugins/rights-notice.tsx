/*
 * Warns above a plugin's page when the plugin asks for rights, and offers a button to grant them.
 * The notice follows the shared plugin list, so it goes away once the entry there no longer asks.
 */
import { useAtomValue } from "jotai";
import { rightsQuestions } from "../../controls/plugins/rights-questions";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { pluginsAtom } from "../../state/plugins/plugins";
import { Button } from "../../ui/button";
import { Notice } from "../../ui/notice";

/** A page that lacks rights looks broken, and its author alone would know why. */
export function RightsNotice({ pluginId }: { pluginId: string }) {
  const plugin = useAtomValue(pluginsAtom)?.find(({ manifest }) => manifest.id === pluginId);
  // Awaited so that the button stays busy until the call has ended; its result is dropped.
  const review = useAction("插件授权失败", async () => void (await desktopAPI.authorizePlugin(pluginId)));
  // Covers a list not yet there, an unknown plugin and one that asks for nothing. Below this,
  // `asks` is set and can pick the question.
  if (!plugin?.asks) return null;
  return (
    <div className="shrink-0 px-4 py-3">
      <Notice
        tone="warning"
        title={`「${plugin.manifest.name}」可能无法正常工作`}
        actions={
          <Button isBusy={review.isBusy} onClick={() => review.run()}>
            查看并授权能力
          </Button>
        }
      >
        {rightsQuestions[plugin.asks]}
      </Notice>
    </div>
  );
}
