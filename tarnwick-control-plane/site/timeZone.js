// Shows the page's times in the time zone of whoever reads it.
const address = new URL(location.href);
if (!address.searchParams.has("tz")) {
  address.searchParams.set("tz", Intl.DateTimeFormat().resolvedOptions().timeZone);
  location.replace(address);
}
