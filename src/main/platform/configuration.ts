import { version } from '../../../package.json'

const env = (name: string) => (process.env[name] ?? '').trim()

/** What a build or its environment sets; the rest is the user's own settings. */
export const configuration = {
  version,
  /** Where releases are looked for. */
  updateFeed: env('YELTO_UPDATE_FEED_URL'),
  /** 32 raw bytes in base64; without it neither updates nor replacement pages are accepted. */
  publisherKey: env('YELTO_PUBLISHER_KEY'),
  /** Takes the anonymous usage events of users who agreed; without it none are sent. */
  apiBase: env('YELTO_API_BASE').replace(/\/+$/, ''),
  /** Whether an agent's model service can be reached is asked here; a company's own gateway may stand in its place. */
  modelServices: {
    claude: env('YELTO_CLAUDE_SERVICE') || 'https://api.anthropic.com/',
    codex: env('YELTO_CODEX_SERVICE') || 'https://chatgpt.com/',
  },
  /** Answers `{ip, city, country}` of whoever asks; without it the test of a proxy names no exit. */
  exitLocation: env('YELTO_EXIT_LOCATION_URL'),
  /** Leaves out everything that reaches beyond this run: clean-ups, updates, usage events. */
  smoke: process.env.YELTO_SMOKE === '1',
  /** Starts unseen: nothing comes to the front and no window place is kept. */
  background: process.env.YELTO_BACKGROUND === '1',
}
