/*
 * Draws a tool call that waits for permission and turns Enter or a click into an answer. The
 * request supplies the level of danger, the texts and the choices; BannerFrame listens for keys
 * and hands them to onKey, while the buttons call the same answer.run.
 */
import type { PermissionRequest } from "@riziro/shared/messages";
import { permissionChoices } from "@riziro/shared/permissions";
import { readableToolName } from "@riziro/shared/product-tools";
import { Shield, ShieldAlert, ShieldCheck, TriangleAlert } from "lucide-react";
import { useId } from "react";
import { Button } from "../../../ui/button";
import { BannerBody, BannerFrame, MainAnswer, onSingleClick } from "./banner-frame";
import { RequestedCall } from "./requested-call";
import { useAnswer, type BannerProps } from "./use-answer";

const icons = {
  safe: <ShieldCheck aria-hidden className="text-success" />,
  normal: <Shield aria-hidden className="text-primary" />,
  dangerous: <ShieldAlert aria-hidden className="text-warning" />,
};

/** There are looks in which the one thing to do next is as red as a danger. */
const alarm = <TriangleAlert aria-hidden />;

/** A tool call that waits to be allowed. */
export function PermissionBanner({ request, waiting, onRequestStop }: BannerProps<PermissionRequest>) {
  const { dangerLevel, alwaysAllows, sdkDescription, warning } = request;
  const answer = useAnswer<"permission">(request);
  const isDangerous = dangerLevel === "dangerous";
  // Ties the button that allows for good to the paragraph stating its scope, so that a screen
  // reader reads the scope with that button.
  const scopeId = useId();

  return (
    <BannerFrame
      icon={icons[dangerLevel]}
      title={isDangerous ? "危险操作需要确认" : "需要确认"}
      waiting={waiting}
      note={<span className="font-mono">{readableToolName(request.toolName)}</span>}
      isWarning={isDangerous}
      hint="Enter 允许"
      onKey={(key) => {
        // Enter gives the one-time permission, never the lasting one. Returning true lets the
        // frame cancel the key's default, so the focused button is not clicked as well; for other
        // keys false leaves the frame free to pass typing on to the composer.
        if (key === "Enter") answer.run({ behavior: "allow", alwaysAllow: false });
        return key === "Enter";
      }}
      onRequestStop={onRequestStop}
      buttons={
        <>
          {permissionChoices(request).map(({ label, behavior, alwaysAllow }) => {
            // The one-time allow becomes MainAnswer because its data-choice mark is where the
            // banner puts the focus, and it must be the answer that Enter gives.
            const Answer = behavior === "allow" && !alwaysAllow ? MainAnswer : Button;
            return (
              <Answer
                key={label}
                {...(isDangerous && behavior === "allow" && { tone: "danger", icon: alarm })}
                {...(alwaysAllow && { "aria-describedby": scopeId })}
                onClick={onSingleClick(() => answer.run({ behavior, alwaysAllow }))}
              >
                {label}
              </Answer>
            );
          })}
        </>
      }
    >
      <BannerBody className="select-text">
        {warning && <p className="whitespace-pre-line wrap-anywhere text-warning">{warning}</p>}
        {sdkDescription && <p className="wrap-anywhere">{sdkDescription}</p>}
        <RequestedCall request={request} />
      </BannerBody>
      {alwaysAllows && (
        <p id={scopeId} className="shrink-0 px-4 pt-2 text-caption wrap-anywhere text-muted-foreground">
          总是允许的范围：{alwaysAllows}
        </p>
      )}
    </BannerFrame>
  );
}
