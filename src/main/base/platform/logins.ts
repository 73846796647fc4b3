import { readFileSync, statSync } from 'node:fs'
import { idOrNothing, objectOrEmpty, parsedOrNothing } from '#shared/base'
import { codexSignedInAs } from './codex-login.ts'
import { claudeConfigJson } from './data-roots.ts'

/** Each waiting task asks every few seconds, and the file may have grown to many megabytes. */
let lastRead: { version: string; signedInAs?: string } | undefined

/** One account may have limits of its own in each of its organisations. */
function claudeSignedInAs(): string | undefined {
  try {
    const file = claudeConfigJson()
    const { mtimeMs, size, ino } = statSync(file)
    const version = `${file} ${mtimeMs} ${size} ${ino}`
    if (lastRead?.version !== version) {
      const { oauthAccount } = objectOrEmpty(parsedOrNothing(readFileSync(file, 'utf8')))
      const { accountUuid, organizationUuid } = objectOrEmpty(oauthAccount)
      lastRead = { version, signedInAs: idOrNothing(accountUuid) && `${accountUuid} ${organizationUuid}` }
    }
    return lastRead.signedInAs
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
