/*
 * Puts the profile page together and owns its writing. The outer view loads the data and shows
 * failures; `ProfileCards` lays the page's own writes over what was loaded and hands the cards
 * values derived from both. Edits from the cards come back through `change`, which rewrites one
 * memory file and keeps the resulting text, so the page is up to date without loading again.
 */
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useHostData } from "../../lib/use-host-data";
import { activeMainViewAtom, isOnRemoteCoreAtom } from "../../state";
import { ownerAtom } from "../../state/core-target/core-target-atoms";
import { Button } from "../../ui/button";
import { StatusNotice } from "../../ui/status-notice";
import { FullScreenBody, FullScreenFrame, FullScreenHeader } from "../frame";
import { changeMemoryTopic, openMemoryFilesAtom } from "../memory";
import { ProfileActivityCard } from "./activity-card";
import { ProfileBackgroundCard } from "./background-card";
import { ProfileDevicesCard } from "./devices-card";
import { setMarkdownSection } from "./documents/markdown-section";
import { readProfileList, writeProfileList } from "./documents/profile-list";
import { CoreProfileAccess } from "./core-profile-access";
import { ProfileIdentityCard } from "./identity-card";
import {
  countInferences,
  fieldValues,
  loadProfileData,
  summaryLineOf,
  type ProfileContents,
  type ProfileData,
  type ProfileTopic,
} from "./profile-data";
import { ProfileQuickFields } from "./quick-fields-card";

/** What the agents of every workspace know about the person, and in whose words. */
export function UserProfileView() {
  const show = useSetAtom(activeMainViewAtom);
  const openFiles = useSetAtom(openMemoryFilesAtom);
  const isOnCore = useAtomValue(isOnRemoteCoreAtom);
  const { value: data, failure, reload } = useHostData("我的画像", loadProfileData, desktopAPI.listGlobalMemoryFiles);
  // The failure and the cards don't exclude each other: if there is data as well, it stays on the
  // page below the notice.
  return (
    <FullScreenFrame region="user-profile" label="我的画像">
      <FullScreenHeader
        title="我的画像"
        width="narrow"
        subtitle="所有工作区的 Agent 共享"
        back={{ label: "返回会话", onClick: () => show("conversations") }}
      />
      <FullScreenBody scroll width="narrow">
        <div className="flex flex-col gap-4">
          {failure && <StatusNotice message={failure} onRetry={reload} />}
          <CoreProfileAccess />
          {data && <ProfileCards data={data} />}
          <footer className="flex flex-wrap items-center justify-between gap-3 px-1 text-caption text-muted-foreground">
            {isOnCore ? "保存在 Core" : "只保存在本机"}，不记录密码、私钥或 Token。
            <Button onClick={() => openFiles()}>管理记忆文件</Button>
          </footer>
        </div>
      </FullScreenBody>
    </FullScreenFrame>
  );
}

function ProfileCards({ data }: { data: ProfileData }) {
  /** What this page has written since it was read. */
  const [changed, setChanged] = useState<Partial<ProfileContents>>({});
  const [read, setRead] = useState(data);
  // Freshly loaded data replaces the page's own writes, which would otherwise hide newer text.
  // Setting state while rendering makes React render again at once, before the cards are drawn
  // from the old mixture.
  if (read !== data) {
    setRead(data);
    setChanged({});
  }
  // The later spread wins, file by file: after a write to `devices.md` that text is the page's
  // own, and the other four are still the loaded ones.
  const contents = { ...data.contents, ...changed };
  const values = fieldValues(contents);
  const store = useStore();
  // The owner at the time the cards were first drawn; the initializer doesn't run again, so a
  // later switch shows up as a difference.
  const [owner] = useState(() => store.get(ownerAtom));

  // `edit` works on the stored text it is given, not on what the page shows, so other parts of the
  // file that have changed meanwhile aren't overwritten with old text. The owner is compared at
  // that moment too, and a mismatch throws before `edit` is called.
  async function change(path: ProfileTopic, edit: (text: string) => string): Promise<void> {
    const text = await changeMemoryTopic(path, (stored) => {
      // What was read on one machine is not written on another.
      if (store.get(ownerAtom) !== owner) throw new Error("窗口已切换到另一台内核，这里的修改没有保存");
      return edit(stored);
    });
    // Builds on the latest state, so two files saved at nearly the same time both keep their new
    // text.
    setChanged((now) => ({ ...now, [path]: text }));
  }
  // A field with an empty value counts in the total but not as filled, so four answers out of six
  // give 4 / 6. For the lists, the kind names the file, "device" giving `devices.md`, and the
  // card's `edit` gets the entries read anew from the stored text before they are written back.
  return (
    <>
      <ProfileIdentityCard
        summaryLine={summaryLineOf(values)}
        filledCount={[...values.values()].filter(Boolean).length}
        totalCount={values.size}
        updatedAt={data.updatedAt}
        inferredCount={countInferences(contents["inferences.md"])}
      />
      <ProfileQuickFields
        values={values}
        onSave={({ file, label }, value) => change(file, (text) => setMarkdownSection(text, label, value))}
      />
      <ProfileBackgroundCard contents={contents} />
      <ProfileDevicesCard
        lists={{
          device: readProfileList(contents["devices.md"], "device"),
          server: readProfileList(contents["servers.md"], "server"),
        }}
        onChange={(kind, edit) =>
          change(`${kind}s.md`, (text) => writeProfileList(text, kind, edit(readProfileList(text, kind))))
        }
      />
      <ProfileActivityCard />
    </>
  );
}
