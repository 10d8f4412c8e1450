/** Real mail servers for tests: a private Dovecot and a small SMTP receiver, both behind a self-made certificate. */
import { execFileSync, spawn } from "node:child_process";
import { chmodSync, chownSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { type AddressInfo, connect, createServer, type Server, type Socket } from "node:net";
import { userInfo } from "node:os";
import path from "node:path";
import { SMTPServer, type SMTPServerSession } from "smtp-server";
import { freePort } from "./freePort.ts";

export const PASSWORD = "correct-horse";
/** An address of this machine that doesn't count as its own, so encryption is required. */
export const OUTSIDE_HOST = "127.0.0.2";

const isRoot = userInfo().uid === 0;
const NOBODY = { uid: 65_534, gid: 65_534 };
const mailUser = isRoot ? NOBODY : userInfo();

export interface Certificate {
  key: string;
  cert: string;
  keyFile: string;
  certFile: string;
}

export function createCertificate(folder: string): Certificate {
  const keyFile = path.join(folder, "key.pem");
  const certFile = path.join(folder, "cert.pem");
  const names = `subjectAltName=IP:${OUTSIDE_HOST}`;
  const request = [
    "req",
    "-x509",
    "-newkey",
    "rsa:2048",
    "-nodes",
    "-days",
    "2",
    "-subj",
    "/CN=test",
    "-addext",
    names,
  ];
  execFileSync("openssl", [...request, "-keyout", keyFile, "-out", certFile], { stdio: "pipe" });
  return { keyFile, certFile, key: readFileSync(keyFile, "utf8"), cert: readFileSync(certFile, "utf8") };
}

export interface ImapServer {
  /** Asks for encryption. */
  port: number;
  /** Doesn't offer any. */
  plainPort: number;
  /** The user's mail folder in Maildir format. */
  maildir: string;
  /** Connections accepted so far. */
  connections(): number;
  /** The server's next answer doesn't arrive; the connections break instead. */
  breakNextAnswer(): void;
  /** The connections that are open now get no more answers; new ones do. */
  silence(): void;
  /** No answer arrives until the returned function is called, which also ends the connections. */
  freeze(): () => void;
  /** Rebuilds the inbox: what lies in it gets new numbers. */
  renumber(): void;
  stop(): Promise<void>;
}

/** A server with one user, "tester", whose archive folder has a name outside ASCII. */
export async function startImapServer(folder: string, certificate: Certificate): Promise<ImapServer> {
  const home = path.join(folder, "home");
  const maildir = path.join(home, "Maildir");
  for (const part of ["cur", "new", "tmp"]) mkdirSync(path.join(maildir, part), { recursive: true });
  // Dovecot's processes run under several accounts, and none opens mail as root.
  for (const open of [folder, home]) chmodSync(open, 0o755);
  for (const own of [home, maildir, ...["cur", "new", "tmp"].map((part) => path.join(maildir, part))]) {
    chownSync(own, mailUser.uid, mailUser.gid);
  }

  const encrypted = await startDovecot(path.join(folder, "tls"), home, certificate);
  const plain = await startDovecot(path.join(folder, "plain"), home, null);
  const relay = await startRelay(encrypted.port);
  const plainRelay = await startRelay(plain.port);
  return {
    port: relay.port,
    plainPort: plainRelay.port,
    maildir,
    connections: relay.connections,
    breakNextAnswer: relay.breakNextAnswer,
    silence: relay.silence,
    freeze: relay.freeze,
    renumber() {
      for (const name of readdirSync(maildir)) {
        if (/^dovecot(-uidlist|\.index)/.test(name)) rmSync(path.join(maildir, name));
      }
      relay.drop();
    },
    async stop() {
      relay.stop();
      plainRelay.stop();
      await Promise.all([encrypted.stop(), plain.stop()]);
    },
  };
}

async function startDovecot(folder: string, home: string, certificate: Certificate | null) {
  mkdirSync(folder);
  const port = await freePort();
  const accounts = isRoot ? "" : ownAccounts();
  const config = path.join(folder, "dovecot.conf");
  const services = ["anvil", "imap-login", "stats", "auth"]
    .map((name) => `service ${name} {\n  chroot =\n}`)
    .join("\n");
  writeFileSync(
    config,
    `
    base_dir = ${folder}/run
    state_dir = ${folder}/run
    log_path = ${folder}/log
    protocols = imap
    listen = 127.0.0.1
    ssl = ${certificate ? "required" : "no"}
    ${certificate ? `ssl_cert = <${certificate.certFile}\nssl_key = <${certificate.keyFile}` : ""}
    disable_plaintext_auth = no
    auth_failure_delay = 0
    first_valid_uid = 0
    first_valid_gid = 0
    ${accounts}
    ${services}
    # No growing delay after a wrong password.
    service anvil {
      unix_listener anvil-auth-penalty {
        mode = 0
      }
    }
    service imap-login {
      inet_listener imap {
        port = ${port}
      }
      inet_listener imaps {
        port = 0
      }
    }
    mail_location = maildir:~/Maildir
    mail_save_crlf = yes
    namespace inbox {
      inbox = yes
      mailbox Архив {
        auto = create
        special_use = \\Archive
      }
    }
    passdb {
      driver = static
      args = user=tester password=${PASSWORD}
    }
    userdb {
      driver = static
      args = uid=${mailUser.uid} gid=${mailUser.gid} home=${home}
    }
    `,
  );
  const dovecot = spawn("dovecot", ["-F", "-c", config], {
    stdio: ["ignore", "ignore", "pipe"],
    // Its own group: the helpers that it starts outlive it for a while.
    detached: true,
    env: { PATH: `${process.env.PATH}:/usr/sbin` },
  });
  let complaint = "";
  dovecot.stderr.on("data", (text) => {
    complaint += text;
  });
  const ended = new Promise<void>((resolve) => {
    dovecot.once("close", () => resolve());
    dovecot.once("error", (error) => {
      complaint += error;
      resolve();
    });
  });
  const failed = ended.then(() => {
    throw new Error(`Dovecot ended: ${complaint}`);
  });
  await Promise.race([isListening(port), failed]);
  failed.catch(() => {});
  return {
    port,
    async stop() {
      if (dovecot.pid) process.kill(-dovecot.pid, "SIGTERM");
      await ended;
    },
  };
}

/** Without root's rights every process of the server runs as the one who starts it. */
function ownAccounts(): string {
  const { username } = userInfo();
  const group = execFileSync("id", ["-gn"], { encoding: "utf8" }).trim();
  return [
    `default_login_user = ${username}`,
    `default_internal_user = ${username}`,
    `default_internal_group = ${group}`,
  ].join("\n");
}

/** Passes connections on, counts them, and can cut them like a bad network. */
async function startRelay(target: number) {
  let count = 0;
  let breaksNext = false;
  let isFrozen = false;
  const sockets = new Set<Socket>();
  const server = createServer((client) => {
    count++;
    const upstream = connect(target, "127.0.0.1");
    upstream.on("data", () => {
      if (breaksNext) drop();
    });
    for (const [from, to] of [
      [client, upstream],
      [upstream, client],
    ] as const) {
      sockets.add(from);
      from.pipe(to);
      from.on("error", () => to.destroy());
      from.on("close", () => {
        sockets.delete(from);
        to.destroy();
      });
    }
    if (isFrozen) hold(client, upstream);
  });
  const port = await listen(server, "0.0.0.0");
  const hold = (...held: Socket[]) => {
    for (const socket of held) socket.unpipe();
  };
  const drop = () => {
    breaksNext = false;
    for (const socket of sockets) socket.destroy();
  };
  return {
    port,
    breakNextAnswer: () => {
      breaksNext = true;
    },
    connections: () => count,
    drop,
    silence: () => hold(...sockets),
    freeze() {
      isFrozen = true;
      hold(...sockets);
      return () => {
        isFrozen = false;
        drop();
      };
    },
    stop() {
      drop();
      server.close();
    },
  };
}

export interface ReceivedMail {
  from: string;
  to: string[];
  raw: Buffer;
}

export async function startSmtpServer({ key, cert }: Certificate) {
  const received: ReceivedMail[] = [];
  /** With these codes the next recipients are refused. */
  const refusals: number[] = [];
  /** With these the next mails that it has taken all the same; with 0 it hangs up instead of an answer. */
  const lateRefusals: number[] = [];
  const server = new SMTPServer({
    key,
    cert,
    onAuth: ({ username, password }, _session, done) =>
      username === "tester" && password === PASSWORD
        ? done(null, { user: username })
        : done(new Error("wrong password")),
    onRcptTo(_address, _session, done) {
      const responseCode = refusals.shift();
      done(responseCode ? Object.assign(new Error("not now"), { responseCode }) : null);
    },
    onData: async (stream, { envelope }: SMTPServerSession, done) => {
      const raw = Buffer.concat(await stream.toArray());
      const from = envelope.mailFrom ? envelope.mailFrom.address : "";
      received.push({ from, to: envelope.rcptTo.map(({ address }) => address), raw });
      const responseCode = lateRefusals.shift();
      if (responseCode === 0) for (const connection of server.connections) connection.close();
      else done(responseCode ? Object.assign(new Error("not now"), { responseCode }) : null);
    },
  });
  server.on("error", () => {});
  const port = await listen(server.server, "0.0.0.0");
  return {
    port,
    received,
    refusals,
    lateRefusals,
    stop: () => new Promise<void>((resolve) => server.close(() => resolve())),
  };
}

async function listen(server: Server, host: string): Promise<number> {
  await new Promise<void>((resolve) => server.listen(0, host, resolve));
  return (server.address() as AddressInfo).port;
}

async function isListening(port: number): Promise<void> {
  for (;;) {
    const answered = await new Promise<boolean>((resolve) => {
      const socket = connect(port, "127.0.0.1");
      // The greeting comes once the login process is ready.
      socket.once("data", () => resolve(true));
      socket.once("error", () => resolve(false));
      socket.once("close", () => resolve(false));
    }).catch(() => false);
    if (answered) return;
    await new Promise((resolve) => setTimeout(resolve, 30));
  }
}
