import { readFileSync } from 'node:fs'
import { idOrNothing, objectOrEmpty, parsedOrNothing } from '#shared/base'
import { codexSignedInAs } from './codex-login.ts'
import { claudeConfigJson } from './data-roots.ts'

/** One account may have limits of its own in each of its organisations. */
function claudeSignedInAs(): string | undefined {
  try {
    const { oauthAccount } = objectOrEmpty(parsedOrNothing(readFileSync(claudeConfigJson(), 'utf8')))
    const { accountUuid, organizationUuid } = objectOrEmpty(oauthAccount)
    return idOrNothing(accountUuid) && `${accountUuid} ${organizationUuid}`
  } catch {
    return undefined // Claude Code has never been started
  }
}

const SIGNED_IN_AS: Readonly<Record<string, () => string | undefined>> = {
  claude: claudeSignedInAs,
  codex: () => codexSignedInAs(),
}

/** Names the account that is signed in to the agent program itself; nothing where its files don't tell. */
export const signedInAs = (program: string): string | undefined => SIGNED_IN_AS[program]?.()
