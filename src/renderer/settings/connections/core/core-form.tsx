/*
 * One dialog that adds a Core, adds or edits an address of a saved one, or renames one, depending
 * on the mode. The modes share the name, address and token fields, and the save action decides
 * which desktop call they lead to. A new Core is tested first, and the id it answers with is
 * looked up among the saved targets. If it is known already, the form gives way to a question
 * whether to add the address to that Core, and the answer goes through the same add call.
 */
import type { RemoteCoreTarget } from "@riziro/shared";
import { normalizeCoreBaseUrl } from "@riziro/shared/core";
import { useAtomValue } from "jotai";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { coreTargetStateAtom } from "../../../state/core-target/core-target-atoms";
import { Confirmation } from "../../../ui/confirmation";
import { FormDialog } from "../../../ui/form-dialog";
import { SecretInput } from "../../../ui/secret-input";
import { TextField } from "../../../ui/text-field";
import { findKnownCore } from "./find-known-core";

/** A new Core, a new or known address of one, or its name. */
export type CoreFormMode =
  | { kind: "core" }
  | { kind: "endpoint"; target: RemoteCoreTarget; endpointId?: string }
  | { kind: "name"; target: RemoteCoreTarget };

/**
 * Keyed by the kind of the mode, except "edited", which replaces "endpoint" when the mode points
 * at an address that exists.
 */
const texts = {
  core: { title: "添加内核", description: "填写另一台设备上内核的地址和它的 Token。", submitLabel: "验证并保存" },
  endpoint: { title: "添加线路", description: "同一个内核的另一个地址。连不上时会换用它。", submitLabel: "验证并保存" },
  edited: { title: "编辑线路", description: "Token 留空时沿用已保存的。", submitLabel: "验证并保存" },
  name: { title: "重命名内核", description: undefined, submitLabel: "保存" },
};

/** Whoever answers at the address is asked who it is before anything is stored. Nothing is switched. */
export function CoreForm({ mode, onClose }: { mode: CoreFormMode; onClose(): void }) {
  const { targets, startup } = useAtomValue(coreTargetStateAtom);
  // Stays undefined when no endpointId is given or none of the addresses has it; the form then
  // behaves as for a new address and demands a token.
  const edited = mode.kind === "endpoint" ? mode.target.endpoints.find(({ id }) => id === mode.endpointId) : undefined;
  const [name, setName] = useState(mode.kind === "name" ? mode.target.name : (edited?.label ?? ""));
  const [baseUrl, setBaseUrl] = useState(edited?.baseUrl ?? "");
  // Starts empty even for a saved address, so the stored token is not shown. Left empty while
  // editing, it is not sent either.
  const [token, setToken] = useState("");
  /** The Core that is known already under another address. */
  const [found, setFound] = useState<{ name: string; coreId: string } | null>(null);
  // Read when an action runs, not on each keystroke. The address has to be normalized here because
  // findKnownCore compares it with normalized saved ones.
  const input = () => ({ name: name.trim(), baseUrl: normalizeCoreBaseUrl(baseUrl), token: token.trim() });

  function done(notice: string): void {
    toast.success(notice);
    onClose();
  }

  // The id comes from the test just made, so the call names the Core that answered and not merely
  // an address. It serves both the direct path and the confirmed one.
  const add = async (expectedCoreId: string) => {
    await desktopAPI.addCoreTarget({ ...input(), expectedCoreId });
    done("已验证并保存，未切换内核。");
  };
  const join = useAction("线路没能添加", add);
  // A rename returns before the token check, as it has neither address nor token.
  const save = useAction("没能保存", async () => {
    if (mode.kind === "name") {
      await desktopAPI.updateCoreTarget(mode.target.id, { name: name.trim() });
      return done("名称已更新。");
    }
    if (!token.trim() && !edited) throw new Error("请输入 Core Token。");
    if (mode.kind === "core") {
      const { coreId } = await desktopAPI.testCoreTarget(input());
      // Throws when the address itself is saved already, which ends the save before anything is
      // added.
      const known = findKnownCore(targets, { ...input(), coreId });
      return known ? setFound({ name: known.name, coreId }) : add(coreId);
    }
    // Empty fields are left out instead of being sent as empty strings. Editing with name and
    // token blank sends just the address and the endpoint id.
    const { name: label, token: given, ...address } = input();
    await desktopAPI.saveCoreEndpoint(mode.target.id, {
      ...address,
      ...(edited && { endpointId: edited.id }),
      ...(label && { label }),
      ...(given && { token: given }),
    });
    done("已验证并保存，未切换内核。");
  });

  const isAddress = mode.kind !== "name";
  // An address may go without a name, while a new Core and a rename need one.
  const isNamed = name.trim() !== "" || mode.kind === "endpoint";
  return (
    <>
      <FormDialog
        isOpen={!found}
        {...texts[edited ? "edited" : mode.kind]}
        onClose={onClose}
        canSubmit={isNamed && (!isAddress || baseUrl.trim() !== "") && startup !== "restoring"}
        isBusy={save.isBusy}
        onSubmit={save.run}
      >
        <div className="flex flex-col gap-4">
          <TextField
            label="名称"
            value={name}
            onChange={setName}
            {...(mode.kind === "endpoint" && { placeholder: "备用地址" })}
          />
          {isAddress && <TextField label="地址" placeholder="https://" value={baseUrl} onChange={setBaseUrl} />}
          {isAddress && <SecretInput label="Token" value={token} onChange={setToken} />}
        </div>
      </FormDialog>
      <Confirmation
        isOpen={found !== null}
        title="添加为线路？"
        description={`验证发现这是「${found?.name}」的另一条线路。添加到该内核？`}
        confirmLabel="添加到该内核"
        isBusy={join.isBusy}
        onConfirm={() => found && join.run(found.coreId)}
        onCancel={() => setFound(null)}
      />
    </>
  );
}
