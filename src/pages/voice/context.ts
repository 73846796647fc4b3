import { workspaceInUse } from '#pages/model/actions'
import { useStore } from '#pages/model/workspaces'
import type { SttStartOptions } from '#shared/voice'
import type { Workspace } from '#shared/window/state'

const hostOf = (address: string): string => {
  try {
    return new URL(address).hostname.replace(/^www\./, '')
  } catch {
    return ''
  }
}

/** Names that are likely to be spoken in the workspace. */
const namesIn = ({ name, root, panes }: Workspace): string[] => {
  const sites = panes.flatMap(({ browser }) => (browser?.tabs ?? []).map(({ url }) => hostOf(url)))
  const folder = root.split(/[\\/]/).filter(Boolean).at(-1) ?? ''
  return [...new Set([name, folder, ...sites])].filter(Boolean)
}

/** What helps the recogniser in the workspace with this folder, or else in the one in use. */
export function voiceContext(root?: string): Pick<SttStartOptions, 'workspaceId' | 'contextTerms'> {
  const { workspaces } = useStore.getState()
  const workspace = root ? workspaces.find((each) => each.root === root) : workspaceInUse()
  return workspace ? { workspaceId: workspace.id, contextTerms: namesIn(workspace) } : { contextTerms: [] }
}
