/**
 * Keeps git from all other computers. For what a partial clone lacks it would otherwise turn to whomever the
 * repository's settings name, at a mere look.
 */
export const OFFLINE_GIT = { GIT_ALLOW_PROTOCOL: "none" };
