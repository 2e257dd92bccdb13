/*
 * Renders a switch for each runtime the provider supports and, where the provider has one, the
 * field for a separate agent endpoint. The switches are worked out from the form values by
 * isSwitchedOn, and withRuntime turns a click back into a change of those values. Both must agree
 * on how an experiment is stored, or a switch would not show what was just chosen.
 */
import { describeProvider, hasAgentEndpoint, resolveAgentEndpoint, runtimesOfProvider } from "@riziro/shared/providers";
import { agentRuntimeLabel, type AgentRuntime } from "@riziro/shared/sessions";
import { useAtomValue } from "jotai";
import { Disclosure } from "../../../ui/disclosure";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { Switch } from "../../../ui/switch";
import { TextField } from "../../../ui/text-field";
import { describeAgentEndpoint } from "../form/address-hints";
import { describeAddressFaults } from "../form/form-rules";
import type { ChannelFormValues } from "../form/form-values";
import type { ChannelEditor } from "./channel-editor";
import { TypedField } from "./typed-field";

/** Which agents may use the channel, and where they reach it. Most channels are right as they are. */
export function AgentFields({ editor, onEnter }: { editor: ChannelEditor; onEnter(): void }) {
  const { values, typing } = useAtomValue(editor.stateAtom);
  const { provider, baseUrl, agentBaseUrl } = values;
  const runtimes = runtimesOfProvider(provider);
  // Held back while this field is being typed in, as with the service address.
  const fault = typing === "agentBaseUrl" ? undefined : describeAddressFaults(values).agentBaseUrl;
  // A provider without runtimes gets no section at all.
  if (runtimes.length === 0) return null;
  // The section starts open if an agent endpoint is already set, so that it is not overlooked.
  // While the field is empty, its placeholder shows the endpoint derived from the service address,
  // if there is one.
  return (
    <Disclosure title="Agent 设置" isOpenAtFirst={agentBaseUrl !== ""}>
      <SettingGroup>
        {runtimes.map((runtime) => (
          <SettingRow
            key={runtime}
            label={`${agentRuntimeLabel(runtime)} 内核`}
            description={describeProvider(provider)?.isExperiment ? "实验功能" : undefined}
          >
            <Switch
              checked={isSwitchedOn(values, runtime)}
              onChange={(isOn) => editor.choose(withRuntime(values, runtime, isOn))}
            />
          </SettingRow>
        ))}
        {hasAgentEndpoint(provider) && (
          <div className="p-4">
            <TypedField onLeave={editor.leaveField} onEnter={onEnter}>
              <TextField
                label="Agent 端点"
                description={!fault && (describeAgentEndpoint(agentBaseUrl) || "留空时由服务端点决定")}
                error={fault}
                placeholder={resolveAgentEndpoint(provider, baseUrl) ?? "https://"}
                inputMode="url"
                value={agentBaseUrl}
                onChange={(text) => editor.type("agentBaseUrl", text)}
              />
            </TypedField>
          </div>
        )}
      </SettingGroup>
    </Disclosure>
  );
}

/**
 * An experiment is on only if the runtime is listed and the mark is set too; for other providers
 * the list alone decides.
 */
function isSwitchedOn({ provider, agentRuntimes, agentExperimentalEnabled }: ChannelFormValues, runtime: AgentRuntime) {
  return agentRuntimes.includes(runtime) && (!describeProvider(provider)?.isExperiment || agentExperimentalEnabled);
}

/** An experiment has a mark of its own beside the list of engines. */
function withRuntime(
  { provider, agentRuntimes }: ChannelFormValues,
  runtime: AgentRuntime,
  isOn: boolean,
): Partial<ChannelFormValues> {
  // Taking the runtime out first keeps it from being listed twice when it is switched on again.
  const others = agentRuntimes.filter((other) => other !== runtime);
  const { isExperiment } = describeProvider(provider) ?? {};
  // Switching off an experiment leaves the runtime in the list and only clears the mark: ["x"]
  // stays ["x"] with agentExperimentalEnabled false. For an ordinary provider ["x"] becomes [],
  // and the mark is not part of the change.
  return {
    agentRuntimes: isOn || isExperiment ? [...others, runtime] : others,
    ...(isExperiment && { agentExperimentalEnabled: isOn }),
  };
}
