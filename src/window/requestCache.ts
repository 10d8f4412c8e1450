import { QueryClient } from "@tanstack/react-query";

/** What the main window has been told by services. */
export const requestCache = new QueryClient();
