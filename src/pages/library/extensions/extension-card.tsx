import { useState } from 'react'
import { Badge, Button, FIRST_CLICK_ONLY, Hint, Notice } from '#pages/kit/ui'
import type { ExtensionOverview, InstalledExtension } from '#shared/library/items'
import type { CardPartProps } from './card-part.ts'
import { ConnectionForm } from './connection-form.tsx'
import { Diagnostics } from './diagnostics.tsx'
import { Folders } from './folders.tsx'
import { Permissions, suggestedGrants } from './permissions.tsx'
import { BlockedSessions, SelectionForm, selectionRoots } from './selection-form.tsx'

function State({ extension: { error, enabled, active }, acting }: { extension: InstalledExtension; acting: boolean }) {
  if (acting) return <Badge>Выполняется…</Badge>
  if (error) return <Badge tone="fail">Ошибка</Badge>
  if (!enabled) return <Badge>Выключено</Badge>
  return active ? <Badge tone="run">Работает</Badge> : <Badge>Включено</Badge>
}

export function ExtensionCard({ extension, list, busy, act }: CardPartProps & { list: ExtensionOverview }) {
  const { manifest, enabled, error, development } = extension
  const { id, name, version, description, publisher, pages, commands = [], permissions } = manifest
  // An extension that is on shows the permissions that it was given, be that none.
  const [grants, setGrants] = useState(
    enabled || extension.grants.length > 0 ? extension.grants : suggestedGrants(manifest),
  )
  const [acting, setActing] = useState(false)
  const roots = selectionRoots(extension, list)
  const own: CardPartProps = {
    extension,
    busy,
    async act(action, input) {
      setActing(true)
      await act(action, { id, ...input })
      setActing(false)
    },
  }

  return (
    <section className="ui-card extension-card" aria-label={name}>
      <header>
        <h2>{name}</h2>
        <span>v{version}</span>
        <State extension={extension} acting={acting} />
      </header>
      {description && <p>{description}</p>}
      <Hint>
        {publisher} · {id} · локальный пакет
      </Hint>
      {error && <Notice kind="fail">{error}</Notice>}
      <BlockedSessions extension={extension} list={list} />
      <Permissions manifest={manifest} grants={grants} disabled={enabled || busy} onChange={setGrants} />
      <div className="extension-actions">
        <Button
          kind={enabled ? 'plain' : 'primary'}
          disabled={busy && !enabled}
          onClick={() => own.act(enabled ? 'disable' : 'enable', { grants })}
          {...FIRST_CLICK_ONLY}
        >
          {enabled ? 'Выключить' : 'Включить'}
        </Button>
        {enabled && (
          <>
            {pages.map((page) => (
              <Button key={page.id} icon="popout" disabled={busy} onClick={() => own.act('page', { page: page.id })}>
                {page.title}
              </Button>
            ))}
            {commands.map((command) => (
              <Button key={command.id} disabled={busy} onClick={() => own.act('command', { command: command.id })}>
                {command.title}
              </Button>
            ))}
            <Button kind="quiet" disabled={busy} onClick={() => own.act('restart')}>
              Перезапустить
            </Button>
          </>
        )}
        {development && (
          <Button kind="quiet" disabled={busy} onClick={() => own.act('reload')}>
            Загрузить изменения
          </Button>
        )}
      </div>
      <details className="extension-part">
        <summary>Подключения и рабочие пространства</summary>
        {permissions.includes('credentials') && <ConnectionForm {...own} />}
        <Folders {...own} />
        {roots.length > 0 && <SelectionForm {...own} list={list} roots={roots} />}
      </details>
      <Diagnostics {...own} />
    </section>
  )
}
