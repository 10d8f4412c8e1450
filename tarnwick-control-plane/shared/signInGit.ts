/** Environment in which git's client signs in at one repository, and nowhere else. The secret is in no argument. */
export const signInGit = (url: string, authorization: string): Record<string, string> => ({
  GIT_CONFIG_COUNT: "1",
  GIT_CONFIG_KEY_0: `http.${url}.extraHeader`,
  GIT_CONFIG_VALUE_0: `Authorization: ${authorization}`,
});
