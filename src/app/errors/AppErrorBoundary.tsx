import { Component, type ErrorInfo, type ReactNode } from "react";
import { ErrorScreen } from "./ErrorScreen.tsx";

/** Stands around everything that a window draws, and around parts that must not take the rest with them. */
export class AppErrorBoundary extends Component<{ children: ReactNode }, { caught?: { error: unknown } }> {
  override state: { caught?: { error: unknown } } = {};

  static getDerivedStateFromError(error: unknown) {
    return { caught: { error } };
  }

  override componentDidCatch(error: unknown, info: ErrorInfo) {
    console.error("Tarnwick UI error:", error, info.componentStack);
  }

  override render() {
    const { caught } = this.state;
    if (!caught) return this.props.children;
    return <ErrorScreen error={caught.error} onRetry={() => this.setState({ caught: undefined })} />;
  }
}
