import { version } from '../../../../package.json'

const env = (name: string) => (process.env[name] ?? '').trim()

const apiBase = env('YELTO_API_BASE').replace(/\/+$/, '')

/** What a build or its environment sets; the rest is the user's own settings. */
export const configuration = {
  version,
  /** Names the build, of which a version has many: each runs from a folder of its own. */
  build: import.meta.url,
  /** Where releases are looked for. */
  updateFeed: env('YELTO_UPDATE_FEED_URL'),
  /** 32 raw bytes in base64; without it neither updates nor replacement pages are accepted. */
  publisherKey: env('YELTO_PUBLISHER_KEY'),
  /** The web API of the online account, which also takes the usage events of users who agreed. Nothing is sent without it. */
  apiBase,
  /** The site of the online account: its cabinet, terms and lost passwords. */
  site: env('YELTO_SITE_URL').replace(/\/+$/, ''),
  /** How the account's web API names what no other document fixes. */
  accountApi: { token: 'token', device: 'device_id', unknownToken: 'unknown_token' },
  /** The web API of the model router; without a name of its own it is a neighbour of the account's. */
  routerApi: env('YELTO_ROUTER_API') || (apiBase && new URL('api/router.php', apiBase).href),
  /** Where the router's models answer, until its web API names another address. */
  routerService: env('YELTO_ROUTER_SERVICE_URL').replace(/\/+$/, ''),
  /** For work on the community service: where passes come from without an account, and another socket. */
  communityTest: {
    passes: env('YELTO_RT_DEV_TOKEN_URL'),
    user: env('YELTO_RT_DEV_USER') || '1',
    socket: env('YELTO_RT_URL'),
  },
  /** Rents servers to the user. Its access tokens begin with `tokenPrefix`; payment pages stand on `paymentHosts` alone. */
  cloud: {
    address: env('YELTO_CLOUD_URL').replace(/\/+$/, ''),
    /** For work on the cloud, in place of the account's. */
    token: env('YELTO_CLOUD_TOKEN'),
    tokenPrefix: env('YELTO_CLOUD_TOKEN_PREFIX') || 'ylt_',
    paymentHosts: env('YELTO_PAYMENT_HOSTS')
      .split(/[\s,]+/)
      .filter(Boolean),
    /** Gives the account's access to the cloud. */
    passes: env('YELTO_OSTREL_API'),
  },
  hosting: {
    /** How the servers' proxy gets certificates: "auto", "internal" or "off". */
    tls: env('YELTO_HOSTING_TLS'),
    /** Where new servers fetch Docker's images when the public registry is out of their reach. */
    mirror: env('YELTO_REGISTRY_MIRROR'),
    /** Names below it lead to the address that they hold: app.10-0-0-1.<domain>. */
    addressDomain: env('YELTO_ADDRESS_DOMAIN') || 'sslip.io',
  },
  /** Whether an agent's model service can be reached is asked here; a company's own gateway may stand in its place. */
  modelServices: {
    claude: env('YELTO_CLAUDE_SERVICE') || 'https://api.anthropic.com/',
    codex: env('YELTO_CODEX_SERVICE') || 'https://chatgpt.com/',
  },
  /** Tells how much of a Claude subscription is used. */
  claudeUsage: env('YELTO_CLAUDE_USAGE_URL') || 'https://api.anthropic.com/api/oauth/usage',
  /** The site whose pages, when a terminal prints their address, open beside it; none without it. */
  companionHost: env('YELTO_COMPANION_HOST'),
  /** Where the fast browser finds models that are not on this computer; both speak the OpenAI API. */
  typesafeApi: env('YELTO_TYPESAFE_API').replace(/\/+$/, ''),
  openrouterApi: env('YELTO_OPENROUTER_API').replace(/\/+$/, '') || 'https://openrouter.ai/api/v1',
  /**
   * The fast browser's model for this computer, as a package that `uv` installs: `https://….whl#sha256=…`.
   * Its program answers like OpenAI: `vuzu serve --port N`, with the key `VUZU_API_KEY`.
   */
  vuzuPackage: env('YELTO_VUZU_PACKAGE'),
  /** The library's documents: all that can be installed, and what the community adds. Without one the built-in catalog serves. */
  libraryCatalog: { catalog: env('YELTO_CATALOG_URL'), community: env('YELTO_COMMUNITY_CATALOG_URL') },
  /** A second address of the maker under which the site's pages of skills stand. */
  skillPages: env('YELTO_SKILL_PAGES_URL').replace(/\/+$/, ''),
  /** The maker's site from which the library's extension packages come, as an origin; without one none is installed from there. */
  extensionDownloads: env('YELTO_EXTENSION_DOWNLOADS'),
  /** For people who write extensions: the SDK, and how to publish. The library leads there. */
  developersPage: env('YELTO_DEVELOPERS_URL'),
  /** The maker's marketplace of Claude Code plugins; without it plugins come only from the marketplaces that they name. */
  pluginMarketplace: env('YELTO_MARKETPLACE_URL'),
  /** Answers the archive of a GitHub repository at a commit. */
  sourceArchives: env('YELTO_SOURCE_ARCHIVES').replace(/\/+$/, '') || 'https://codeload.github.com',
  /** The public list of MCP servers, which the user may search for a capability. */
  mcpRegistry: env('YELTO_MCP_REGISTRY').replace(/\/+$/, '') || 'https://registry.modelcontextprotocol.io',
  /** Where MCP servers that run on this computer come from; without it the user's own npm is asked. */
  npmRegistry: env('YELTO_NPM_REGISTRY'),
  /** Opens the recognisers of the cloud to an account, and hears how many seconds of speech they got. */
  voiceService: { tickets: env('YELTO_VOICE_TICKETS_URL'), usage: env('YELTO_VOICE_USAGE_URL') },
  /** Speaks with the user's own key. */
  geminiApi: env('YELTO_GEMINI_API').replace(/\/+$/, '') || 'https://generativelanguage.googleapis.com/v1beta',
  /** The archive of the speech model that early versions used, and its digest. */
  oldVoiceModel: { url: env('YELTO_VOICE_MODEL_URL'), sha256: env('YELTO_VOICE_MODEL_SHA256') },
  /** Answers `{ip, city, country}` of whoever asks; without it the test of a proxy names no exit. */
  exitLocation: env('YELTO_EXIT_LOCATION_URL'),
  /** Leaves out everything that reaches beyond this run: clean-ups, updates, usage events. */
  smoke: process.env.YELTO_SMOKE === '1',
  /** Starts unseen: nothing comes to the front and no window place is kept. */
  background: process.env.YELTO_BACKGROUND === '1',
}
