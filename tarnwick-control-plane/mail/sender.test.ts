import { expect, test } from "vitest";
import { isVouched } from "./sender.ts";

// The domains are compared without subdomains: mail.acme.co.uk counts as acme.co.uk, while
// other.co.uk shares only the public suffix.
test.each<[isGenuine: boolean, ...results: string[]]>([
  [false],
  [true, "mx.example.com;\r\n dkim=pass header.i=@acme.co.uk; dmarc=pass (p=NONE) header.from=acme.co.uk"],
  [true, "mx.example.com; dkim=pass (2048 bits) header.d=mail.acme.co.uk header.s=x"],
  [
    true,
    "spf=pass (sender IP is 1.2.3.4) smtp.mailfrom=acme.co.uk; dmarc=pass action=none header.from=acme.co.uk",
  ],
  [true, "mx.example.com; spf=none", "mx.example.com; dmarc=pass header.from=acme.co.uk"],
  [false, "mx.example.com; dkim=pass header.d=other.co.uk"],
  [false, "mx.example.com; dmarc=fail header.from=acme.co.uk"],
  // Written by the sender:
  [false, "mx.example.com; spf=fail (; dmarc=pass header.from=acme.co.uk) smtp.mailfrom=x.com"],
  [false, "mx.example.com; spf=none", "mine.example; dmarc=pass header.from=acme.co.uk"],
])("%s: %s %s", (isGenuine, ...results) => {
  expect(isVouched(results, "ann@acme.co.uk")).toBe(isGenuine);
});
