import { DIGEST_MAX_CHARS } from '#shared/programs/canon'
import type { AdapterCaps, ProviderId } from '#shared/programs/sessions'
import { CODEX_VERIFIED_VERSION } from './codex/format.ts'

const stores = (can: boolean) => ({ canDiscover: can, canRead: can, canWrite: true, canAppend: can, canAssignId: can })

const NATIVE = { level: 'native', ...stores(true) } as const
const AS_TEXT = { keepsToolCalls: false, keepsReasoning: false }

export const CAPS: Readonly<Record<ProviderId, AdapterCaps>> = {
  claude: {
    provider: 'claude',
    ...NATIVE,
    keepsToolCalls: true,
    keepsReasoning: true,
    cwdSensitive: false,
    verifiedAgainst: 'claude 2.1.233',
  },
  // Calls stay calls only when the user has asked for that.
  codex: {
    provider: 'codex',
    ...NATIVE,
    ...AS_TEXT,
    cwdSensitive: false,
    verifiedAgainst: `codex-cli ${CODEX_VERIFIED_VERSION}`,
  },
  // It appends by a second import with the same ids; an import takes its project from the folder that it runs in.
  opencode: {
    provider: 'opencode',
    ...NATIVE,
    ...AS_TEXT,
    cwdSensitive: true,
    verifiedAgainst: 'opencode 1.18.18, 2.0.29',
  },
  generic: {
    provider: 'generic',
    level: 'digest',
    ...stores(false),
    ...AS_TEXT,
    cwdSensitive: true,
    maxPromptChars: DIGEST_MAX_CHARS,
    verifiedAgainst: 'n/a',
  },
}
