import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { createHashRouter, Navigate, RouterProvider } from "react-router";
import { AgentFleetProvider } from "../agents/index.ts";
import { askForTrust } from "../app/folderTrust/askForTrust.tsx";
import { SignInScreen } from "../app/signIn/SignInScreen.tsx";
import { isSignedIn } from "../services/account.ts";
import { IdeRoot } from "./IdeRoot.tsx";
import { RemoteControl } from "./RemoteControl.tsx";
import { RouteErrorView } from "./RouteErrorView.tsx";
import { WorkReport } from "./WorkReport.tsx";

const router = createHashRouter([
  { path: "/", element: <SignedIn />, errorElement: <RouteErrorView /> },
  { path: "/welcome", element: <SignInScreen />, errorElement: <RouteErrorView /> },
  { path: "*", element: <Navigate to="/" replace /> },
]);
const requestCache = new QueryClient();

export function MainWindow() {
  return (
    <QueryClientProvider client={requestCache}>
      <AgentFleetProvider askForTrust={askForTrust}>
        <RemoteControl />
        <WorkReport />
        <RouterProvider router={router} />
      </AgentFleetProvider>
    </QueryClientProvider>
  );
}

function SignedIn() {
  return isSignedIn() ? <IdeRoot /> : <Navigate to="/welcome" replace />;
}
