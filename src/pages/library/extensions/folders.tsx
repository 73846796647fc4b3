import { Button, Hint } from '#pages/kit/ui'
import type { ExtensionPermission } from '#shared/library/items'
import type { CardPartProps } from './card-part.ts'

const FOR_AGENTS: readonly ExtensionPermission[] = ['agentTools', 'aiProviders', 'networkProviders']

/** The folders that the user has opened to the extension. */
export function Folders({ extension: { manifest, workspaceRoots, agentRoots }, busy, act }: CardPartProps) {
  const readsFiles = manifest.permissions.some((permission) => permission.startsWith('workspace.'))
  const servesAgents = manifest.permissions.some((permission) => FOR_AGENTS.includes(permission))
  return (
    <>
      <div className="extension-actions">
        <Button
          disabled={busy || (!readsFiles && 'Расширению не разрешено читать файлы')}
          onClick={() => act('grantRoot')}
        >
          Разрешить папку для файлов
        </Button>
        <Button
          disabled={busy || (!servesAgents && 'Расширению не разрешено работать с агентами')}
          onClick={() => act('grantRoot', { agents: true })}
        >
          Разрешить папку для агентов
        </Button>
        <Button kind="quiet" onClick={() => act('revokeRoots')}>
          Отозвать доступ к папкам
        </Button>
      </div>
      {workspaceRoots.map((root) => (
        <Hint key={root}>Файлы: {root}</Hint>
      ))}
      {agentRoots.map((root) => (
        <Hint key={root}>Агенты: {root}</Hint>
      ))}
    </>
  )
}
