/*
 * Catches what its children throw while React draws them and shows the error text with a button in
 * their place. React first asks for the new state, then draws the notice, then reports the error
 * for the log. Errors in event handlers or in later asynchronous work do not come here.
 */
import { RotateCw, TriangleAlert } from "lucide-react";
import { Component, type ErrorInfo, type ReactNode } from "react";
import { failureText } from "../../../lib/failure-text";
import { Button } from "../../../ui/button";
import { EmptyState } from "../../../ui/empty-state";

interface Failure {
  hasError: boolean;
  errorMessage: string;
}

/** Keeps a view that cannot be drawn from taking the window with it. */
export class TabErrorBoundary extends Component<{ children: ReactNode }, Failure> {
  override state: Failure = { hasError: false, errorMessage: "" };

  /**
   * Runs while React is drawing, so it only computes the state; the logging waits for
   * componentDidCatch.
   */
  static getDerivedStateFromError(error: unknown): Failure {
    return { hasError: true, errorMessage: failureText(error) };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo): void {
    console.error("[TabErrorBoundary] 渲染异常:", error, componentStack);
  }

  override render(): ReactNode {
    // Clearing the state by the button mounts the children anew. If they throw again, the notice
    // comes back.
    if (!this.state.hasError) return this.props.children;
    return (
      <div role="alert" className="grid h-full place-items-center">
        <EmptyState
          icon={<TriangleAlert />}
          title="页面渲染出错"
          description={<span className="text-caption wrap-anywhere">{this.state.errorMessage}</span>}
          action={
            <Button icon={<RotateCw />} onClick={() => this.setState({ hasError: false, errorMessage: "" })}>
              重新加载
            </Button>
          }
        />
      </div>
    );
  }
}
