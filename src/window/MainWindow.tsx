/*
 * Chooses between the sign-in screen and the signed-in window by route, inside the providers for
 * requests and the agent fleet. RemoteControl and WorkReport stand beside the router, so they stay
 * mounted while routes change. Two handlers are registered once, when the module loads: one asks
 * for trust in a folder, the other tells the user that the sign-in has ended.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { createHashRouter, Navigate, RouterProvider } from "react-router";
import { AgentFleetProvider } from "../agents/index.ts";
import { askForTrust, letTrust } from "../app/folderTrust/askForTrust.tsx";
import { mayStop, showToast } from "../app/notices/notices.ts";
import { SignInScreen } from "../app/signIn/SignInScreen.tsx";
import { nameCommands } from "../lib/format/runningCommands.ts";
import { isSignedIn, onSignInEnded, signOut } from "../services/account.ts";
import { unsavedPages } from "../services/browser/index.ts";
import { takeOverTerminals } from "../services/terminals.ts";
import { askForTrustBy } from "../services/workspace/folderTrust.ts";
import { commandsOfSignIn } from "./AccountMenu.tsx";
import { IdeRoot } from "./IdeRoot.tsx";
import { RemoteControl } from "./RemoteControl.tsx";
import { RouteErrorView } from "./RouteErrorView.tsx";
import { requestCache } from "./requestCache.ts";
import { WorkReport } from "./WorkReport.tsx";

/**
 * The elements name SignedIn and SignedOut ahead of their definitions, which works only because
 * function declarations are hoisted.
 */
const router = createHashRouter([
  { path: "/", element: <SignedIn />, errorElement: <RouteErrorView /> },
  { path: "/welcome", element: <SignedOut />, errorElement: <RouteErrorView /> },
  { path: "*", element: <Navigate to="/" replace /> },
]);

askForTrustBy((folder) => letTrust(folder, { isForGit: true }));

onSignInEnded(() =>
  showToast({
    kind: "error",
    text: "Your sign-in has ended: somebody signed this computer out, or your access to the workspace is over.",
    duration: 0,
    action: {
      label: "Sign In Again",
      async run() {
        const ended = nameCommands(await commandsOfSignIn());
        // A refusal leaves everything as it is, the sign-in state included.
        if (!(await mayStop(ended, "Signing in again", "Stop and Sign In", await unsavedPages()))) return;
        // What runs in terminals needs no account.
        await takeOverTerminals();
        // Has to come before the navigation: as long as isSignedIn says yes, the welcome route
        // leads straight back to “/”.
        signOut();
        void router.navigate("/welcome", { replace: true });
      },
    },
  }),
);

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

/** Whoever comes back to a server is still signed in there. */
function SignedOut() {
  return isSignedIn() ? <Navigate to="/" replace /> : <SignInScreen />;
}

/**
 * Both routes ask isSignedIn while rendering and don't subscribe to it, so a change shows only
 * after a navigation or another render. As the two conditions are opposites, they can't redirect
 * in a circle.
 */
function SignedIn() {
  return isSignedIn() ? <IdeRoot /> : <Navigate to="/welcome" replace />;
}
