import { randomBytes } from "node:crypto";
import {
  auth,
  discoverOAuthServerInfo,
  extractWWWAuthenticateParams,
  type OAuthClientProvider,
  type OAuthDiscoveryState,
} from "@modelcontextprotocol/sdk/client/auth.js";
import type {
  OAuthClientInformationMixed,
  OAuthClientMetadata,
  OAuthTokens,
} from "@modelcontextprotocol/sdk/shared/auth.js";
import type { McpServerDef } from "../../src/lib/mcp/config.ts";
import { messageOf } from "../../src/lib/messageOf.ts";
import { createSerial } from "../../system/serial.ts";
import { ManualClientRequired } from "./manualClient.ts";
import type { SecretVault } from "./secrets.ts";

/** What is kept of a sign-in. */
interface Credentials {
  client?: OAuthClientInformationMixed;
  tokens?: OAuthTokens;
  /** Which provider the client belongs to that the definition names. */
  owner?: { client_id: string; issuer?: string | undefined };
}

const renewals = createSerial();

export class Credential {
  readonly #vault: SecretVault;
  readonly #key: string;

  constructor(vault: SecretVault, name: string, url: string) {
    this.#vault = vault;
    this.#key = `${name} ${url}`;
  }

  async read(): Promise<Credentials> {
    const text = await this.#vault.get(this.#key);
    return text ? (JSON.parse(text) as Credentials) : {};
  }

  async update(change: Partial<Credentials>): Promise<void> {
    await this.#vault.set(this.#key, JSON.stringify({ ...(await this.read()), ...change }));
  }

  remove(): Promise<void> {
    return this.#vault.set(this.#key, null);
  }

  /** Renewing the tokens is one request's work: most providers take the same refresh token only once. */
  renew<T>(task: () => Promise<T>): Promise<T> {
    return renewals(this.#key, task);
  }
}

/** What a refused request says of the sign-in that it lacks: others may be told less, or nothing. */
export interface Refusal {
  resourceMetadataUrl?: URL | undefined;
  scope?: string | undefined;
}

export interface SignInOptions {
  def: McpServerDef;
  credential: Credential;
  redirectUrl: string;
  clientSecret?: string | undefined;
}

/** The server's refusal names where its metadata lies and what it wants. */
async function askForRefusal(serverUrl: string): Promise<Refusal> {
  const reply = await fetch(serverUrl, { signal: AbortSignal.timeout(15_000) });
  await reply.body?.cancel();
  return extractWWWAuthenticateParams(reply);
}

/** One use of a server's credentials: to connect with them, or to get new ones from the user. */
export class SignIn implements OAuthClientProvider {
  readonly redirectUrl: string;
  readonly #options: SignInOptions;
  readonly #state = randomBytes(24).toString("base64url");
  #verifier = "";
  /** The user is on the way to new credentials. The old ones serve until those have come. */
  #isAnew = false;
  /** The code that a provider gives the user, and the client's secret, go back to that provider. */
  #provider: OAuthDiscoveryState | undefined;
  /** Where the user signs in. */
  authorizeUrl: string | null = null;

  constructor(options: SignInOptions) {
    this.#options = options;
    this.redirectUrl = options.redirectUrl;
  }

  get clientMetadata(): OAuthClientMetadata {
    const scopes = this.#options.def.auth?.scopes;
    return {
      client_name: "Tarnwick",
      redirect_uris: [this.redirectUrl],
      grant_types: ["authorization_code", "refresh_token"],
      response_types: ["code"],
      token_endpoint_auth_method: "none",
      ...(scopes?.length && { scope: scopes.join(" ") }),
    };
  }

  state(): string {
    return this.#state;
  }

  async clientInformation(): Promise<OAuthClientInformationMixed | undefined> {
    const { def, credential, clientSecret } = this.#options;
    const client_id = def.auth?.CLIENT_ID;
    const { client, owner } = await credential.read();
    if (!client_id) return client;
    const issuer = owner?.client_id === client_id && owner.issuer;
    return { client_id, ...(clientSecret && { client_secret: clientSecret }), ...(issuer && { issuer }) };
  }

  async saveClientInformation(client: OAuthClientInformationMixed): Promise<void> {
    const { def, credential } = this.#options;
    const own = def.auth?.CLIENT_ID;
    if (!own) return credential.update({ client });
    const { client_id, issuer } = client;
    // The library looks for a new client when the server suddenly names another provider.
    if (client_id !== own)
      throw new Error(
        "The server names another provider than before, which the client isn't registered with.",
      );
    await credential.update({ owner: { client_id, issuer } });
  }

  async tokens(): Promise<OAuthTokens | undefined> {
    if (this.#isAnew) return undefined;
    return (await this.#options.credential.read()).tokens;
  }

  async saveTokens(tokens: OAuthTokens): Promise<void> {
    await this.#options.credential.update({ tokens });
    this.#isAnew = false;
  }

  /** The token to try after the server has refused this one; null when the user has to sign in. */
  renewed(refused: string, refusal: Response): Promise<string | null> {
    const { credential, def } = this.#options;
    return credential.renew(async () => {
      const known = await this.tokens();
      if (known && known.access_token !== refused) return known.access_token;
      if (!known?.refresh_token) return null;
      const { resourceMetadataUrl, scope } = extractWWWAuthenticateParams(refusal);
      const result = await auth(this, {
        serverUrl: def.url ?? "",
        ...(resourceMetadataUrl && { resourceMetadataUrl }),
        ...(scope && { scope }),
      });
      return result === "AUTHORIZED" ? ((await this.tokens())?.access_token ?? null) : null;
    });
  }

  redirectToAuthorization(url: URL): void {
    this.authorizeUrl = url.href;
  }

  saveCodeVerifier(verifier: string): void {
    this.#verifier = verifier;
  }

  codeVerifier(): string {
    return this.#verifier;
  }

  saveDiscoveryState(provider: OAuthDiscoveryState): void {
    this.#provider = provider;
  }

  discoveryState(): OAuthDiscoveryState | undefined {
    return this.#provider;
  }

  async invalidateCredentials(scope: "all" | "client" | "tokens" | "verifier" | "discovery"): Promise<void> {
    if (scope === "all" || scope === "client") await this.#options.credential.remove();
    else if (scope === "tokens") await this.#options.credential.update({ tokens: undefined });
  }

  /** Gives the address where the user signs in. `refusal`: of the request for which that is needed. */
  async begin(refusal?: Refusal): Promise<string> {
    const serverUrl = this.#options.def.url ?? "";
    const { resourceMetadataUrl, scope } = refusal ?? (await askForRefusal(serverUrl));
    const place = resourceMetadataUrl && { resourceMetadataUrl };
    const found = await discoverOAuthServerInfo(serverUrl, place);
    const { authorizationServerMetadata: metadata, resourceMetadata } = found;
    const manual = (detail: string) =>
      new ManualClientRequired({
        error: "manual_client_required",
        authorization_server: String(found.authorizationServerUrl),
        redirect_uri: this.redirectUrl,
        scopes: resourceMetadata?.scopes_supported ?? metadata?.scopes_supported ?? [],
        detail,
        message: "This provider needs an OAuth client that you register with it.",
      });
    await this.#forgetClientOfOtherPort();
    const isKnown = (await this.clientInformation()) !== undefined;
    if (!isKnown && metadata && !metadata.registration_endpoint) {
      throw manual("It doesn't let applications register themselves.");
    }
    this.#isAnew = true;
    try {
      await auth(this, { serverUrl, ...place, ...(scope && { scope }) });
    } catch (error) {
      if (!isKnown && !(await this.clientInformation())) throw manual(messageOf(error));
      throw error;
    }
    if (!this.authorizeUrl) throw new Error("The provider gave no address to sign in at.");
    return this.authorizeUrl;
  }

  /** Providers send the user only to where the client was registered for. */
  async #forgetClientOfOtherPort(): Promise<void> {
    const { credential } = this.#options;
    const { client } = await credential.read();
    if (client && "redirect_uris" in client && !client.redirect_uris.includes(this.redirectUrl))
      await credential.update({ client: undefined });
  }

  /** Exchanges the code that the provider sent back with the user. */
  async complete(authorizationCode: string): Promise<void> {
    await auth(this, { serverUrl: this.#options.def.url ?? "", authorizationCode });
  }
}
