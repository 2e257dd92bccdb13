/*
 * Renders the fields that say which provider a channel uses and how it is reached. Values come
 * from the editor's state and go back by two ways: choices through choose and its relatives, text
 * through type, which counts once the field is left. What is visible depends on the provider's
 * description, on the home and on whether the values describe a subscription, which hides key,
 * address and API format.
 */
import type { ChannelApiProtocol } from "@riziro/shared/protocols";
import { describeProvider, subscriptionOf } from "@riziro/shared/providers";
import { useAtomValue } from "jotai";
import { RotateCcw } from "lucide-react";
import type { ReactNode } from "react";
import { ExternalLink } from "../../../ui/external-link";
import { IconButton } from "../../../ui/icon-button";
import { SecretInput } from "../../../ui/secret-input";
import { SegmentedChoice } from "../../../ui/segmented-choice";
import { Select } from "../../../ui/select";
import { TextField } from "../../../ui/text-field";
import { describeAddressScope, describeServiceEndpoint } from "../form/address-hints";
import { describeAddressFaults, needsKey } from "../form/form-rules";
import { isSubscription, type ChannelFormValues } from "../form/form-values";
import { channelHomeAtom } from "../channel-home";
import { providerOptionsOf } from "../providers/provider-options";
import type { ChannelEditor } from "./channel-editor";
import { TypedField } from "./typed-field";

const apiProtocols: readonly { value: ChannelApiProtocol; label: string }[] = [
  { value: "responses", label: "Responses" },
  { value: "chat-completions", label: "Chat Completions" },
];

/**
 * The literal types are kept by "as const", so that onChange hands chooseCredentialMode one of the
 * two modes and not just a string.
 */
const credentialModes = [
  { value: "api-key", label: "API Key" },
  { value: "oauth", label: "订阅登录" },
] as const;

/**
 * Exported so that code outside this component can find the two fields by their ids.
 */
export const keyFieldId = "channel-api-key";
export const addressFieldId = "channel-address";

interface AccessFieldsProps {
  editor: ChannelEditor;
  /** Enter in one of the fields. */
  onEnter(): void;
}

/** Which provider, and what it takes to reach it. */
export function AccessFields({ editor, onEnter }: AccessFieldsProps) {
  const { values, saved, typing } = useAtomValue(editor.stateAtom);
  const home = useAtomValue(channelHomeAtom);
  const { provider } = values;
  const known = describeProvider(provider);
  // A stored key counts only for the provider it was saved with. If a channel saved for one
  // provider is switched to another, this turns false, and the placeholder stops saying that the
  // field may be left empty.
  const hasStoredKey =
    saved?.channel.hasApiKey === true && saved.channel.provider === provider && !subscriptionOf(saved.channel);
  const keyPlaceholder = hasStoredKey ? "已保存，留空则不更改" : needsKey(values) ? "粘贴 API Key" : "可以不填";
  // Nobody needs to check an address that was filled in for them.
  const isOwnAddress = values.baseUrl.trim() !== "" && values.baseUrl.trim() !== known?.baseUrl;
  // No fault is shown while the address is being typed, since half an address is nearly always
  // wrong. Leaving the field sets typing to null, and the fault appears.
  const addressFault = typing === "baseUrl" ? undefined : describeAddressFaults(values).baseUrl;
  // Wraps text fields so that leaving one reaches editor.leaveField, without which typed text
  // would not count. Select and SegmentedChoice report finished choices and do without it.
  const typed = (children: ReactNode) => (
    <TypedField onLeave={editor.leaveField} onEnter={onEnter}>
      {children}
    </TypedField>
  );
  // The address has either a fault or a hint below it, and the hint is only for an address of the
  // user's own. The button that restores the default needs both a known default and an address
  // that differs from it.
  return (
    <div className="flex flex-col gap-4 p-4">
      <div className="grid grid-cols-[repeat(auto-fit,minmax(--spacing(60),1fr))] gap-4">
        <Select label="供应商" options={providerOptionsOf(home)} value={provider} onChange={editor.chooseProvider} />
        {typed(<TextField label="供应商名称" value={values.name} onChange={(text) => editor.type("name", text)} />)}
      </div>
      {known?.login === "chosen" && home.keepsLogins && (
        <SegmentedChoice
          label="认证方式"
          options={credentialModes}
          value={values.credentialMode}
          onChange={editor.chooseCredentialMode}
        />
      )}
      {!isSubscription(values) &&
        typed(
          <SecretInput
            id={keyFieldId}
            label="API Key"
            description={
              <>
                加密保存在{home.id === "desktop" ? home.name : `「${home.name}」`}上。
                {known?.keyPage && !hasStoredKey && <KeyPageLink address={known.keyPage} />}
              </>
            }
            placeholder={keyPlaceholder}
            value={values.apiKey}
            onChange={(text) => editor.type("apiKey", text)}
          />,
        )}
      {!isSubscription(values) &&
        typed(
          <TextField
            id={addressFieldId}
            label="服务端点"
            description={!addressFault && isOwnAddress && <AddressHint values={values} />}
            error={addressFault}
            placeholder="https://"
            inputMode="url"
            value={values.baseUrl}
            onChange={(text) => editor.type("baseUrl", text)}
            trailing={
              known?.baseUrl &&
              isOwnAddress && (
                <IconButton
                  label="恢复默认端点"
                  icon={<RotateCcw />}
                  size="small"
                  onClick={() => editor.choose({ baseUrl: known.baseUrl })}
                />
              )
            }
          />,
        )}
      {known?.hasApiChoice && !isSubscription(values) && (
        <SegmentedChoice
          label="API 格式"
          options={apiProtocols}
          value={values.apiProtocol}
          onChange={(apiProtocol) => editor.choose({ apiProtocol })}
        />
      )}
    </div>
  );
}

function KeyPageLink({ address }: { address: string }) {
  // The URL constructor throws on anything but an absolute address, so keyPage has to be a full
  // one. Only its host is shown, the link goes to the whole page.
  return (
    <>
      还没有？在 <ExternalLink href={address}>{new URL(address).host}</ExternalLink> 创建
    </>
  );
}

/**
 * A fault can still be found here, because AccessFields holds it back while the field is being
 * typed in.
 */
function AddressHint({ values }: { values: ChannelFormValues }) {
  const { baseUrl, provider, apiProtocol } = values;
  // One line, like the fault that takes its place when the field is left: what is being clicked below must not move.
  if (describeAddressFaults(values).baseUrl) return describeAddressScope(baseUrl);
  // Without a fault there are two parts, the endpoint that results from address, provider and
  // protocol, and the scope of the address.
  return (
    <>
      <span className="block">{describeServiceEndpoint(baseUrl, provider, apiProtocol)}</span>
      {describeAddressScope(baseUrl)}
    </>
  );
}
