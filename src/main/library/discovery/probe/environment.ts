// A server that is only tried comes from a stranger, and gets none of the user's keys.

/** The way to the network, and to the packages that many servers are fetched from. */
const CONNECTION =
  /^(?:(?:https?|all|no)_proxy|node_extra_ca_certs|ssl_cert_(?:file|dir)|npm_config_(?!.*(?:auth|password|token)).*)$/i

/** Where programs and the user's files are. */
const PLACES =
  /^(?:home(?:drive|path)?|logname|path(?:ext)?|shell|term|user(?:name|profile)?|(?:local)?appdata|comspec|processor_architecture|programfiles|system(?:drive|root)|te?mp|tmpdir)$/i

const chosen = (names: RegExp): Record<string, string> =>
  Object.fromEntries(
    Object.entries(process.env).flatMap(([name, value]) => (value && names.test(name) ? [[name, value]] : [])),
  )

/** The client that starts the server adds the places itself. */
export const connectionSettings = () => chosen(CONNECTION)

/** For what fetches the server beforehand: its packages may bring scripts. */
export const fetchEnvironment = () => ({ ...chosen(PLACES), ...connectionSettings() })
