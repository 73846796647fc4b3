import { compareVersions } from './compare-versions.ts'

/** The first version of Codex that has an app server. */
const CODEX_APPSERVER_MIN = '0.100.0'

/** A program that tells no version counts as new. */
export const codexTransport = (version: string | undefined): 'codex-appserver' | 'codex-exec' =>
  version && /^\d/.test(version) && compareVersions(version, CODEX_APPSERVER_MIN) < 0 ? 'codex-exec' : 'codex-appserver'
