/*
 * Shows the error that a route caught, and logs it from an effect whenever it changes.
 */
import { useEffect } from "react";
import { useRouteError } from "react-router";
import { ErrorScreen } from "../app/errors/ErrorScreen.tsx";

export function RouteErrorView() {
  const error = useRouteError();
  useEffect(() => console.error("Tarnwick UI error:", error), [error]);
  return <ErrorScreen error={error} />;
}
