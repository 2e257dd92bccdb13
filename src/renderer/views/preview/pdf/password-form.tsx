/*
 * Takes a password and hands it to the caller. Once sent, the button stays disabled for as long as
 * this form is mounted, so a further try needs a new mount, which a changed key brings about.
 */
import { useState } from "react";
import { Button } from "../../../ui/button";
import { TextField } from "../../../ui/text-field";

/** Stands in the place of a document that is locked. */
export function PasswordForm({ isRetry, answer }: { isRetry: boolean; answer(password: string): void }) {
  const [password, setPassword] = useState("");
  const [isSent, setSent] = useState(false);
  return (
    <form
      className="absolute inset-0 grid place-content-center gap-3 bg-card p-4"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        setSent(true);
        answer(password);
      }}
    >
      <TextField
        autoFocus
        type="password"
        label="这个 PDF 有密码保护"
        error={isRetry && !password ? "密码不正确" : undefined}
        value={password}
        onChange={setPassword}
      />
      <Button type="submit" kind="primary" disabled={!password || isSent}>
        打开
      </Button>
    </form>
  );
}
