import type { ReactNode } from 'react'
import { Icon } from '#pages/kit/icons'
import { Backdrop, Badge, Button, Hint, IconButton, Overlay, tip, useModalDialog } from '#pages/kit/ui'
import type { CatalogItem, ItemAttachment } from '#shared/library/items'
import { categoryName, itemName, popularityLabel, requireBadges, ru, typeLabel, viaLabel } from '../catalog/item.ts'
import { ItemIcon, Verified } from '../page/card.tsx'
import type { ChangedPlace } from '../panes/claude-panes.ts'
import { ItemExtras } from './item-extras.tsx'
import { trustLines, whatInstalls } from './item-texts.ts'
import { LibraryInstall } from './library-install.tsx'
import { SkillAccess } from './skill-access.tsx'
import { useAttachments } from './use-attachments.ts'
import type { ChangeKind } from './use-install.ts'

interface LibraryDetailProps {
  item: CatalogItem
  /** Nothing while that is being looked up. */
  installed: boolean | undefined
  degraded: boolean
  onChanged(kind: ChangeKind, item: CatalogItem, place: ChangedPlace): void
  onClose(): void
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section>
    <h3 className="lib-label">{title}</h3>
    {children}
  </section>
)

const Lines = ({ lines }: { lines: readonly string[] }) => (
  <ul>
    {lines.map((line) => (
      <li key={line}>{line}</li>
    ))}
  </ul>
)

const Place = ({ attachment: { scope, label } }: { attachment: ItemAttachment }) => (
  <span
    className="lib-place"
    {...tip(scope === 'user' ? 'Во всех проектах на этом компьютере' : 'Только в этом воркспейсе')}
  >
    <Icon name={scope === 'user' ? 'browser' : 'folder'} size={13} />
    {label}
  </span>
)

const dateOf = (time?: string): string => {
  const date = new Date(time ?? '')
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleDateString('ru')
}

function Origin({ item: { provenance, compatibility, license } }: { item: CatalogItem }) {
  if (!provenance) return null
  return (
    <Section title="Происхождение">
      <p>{provenance.url}</p>
      <p>
        Совместимость: {compatibility?.join(', ') || 'Не подтверждена'}. Обновлено: {dateOf(provenance.fetchedAt)}
      </p>
      <p>Лицензия: {license || 'Не указана. Доступна ссылка на источник.'}</p>
    </Section>
  )
}

/** Everything about one item of the catalog, with its install at the foot. */
export function LibraryDetail({ item, installed, degraded, onChanged, onClose }: LibraryDetailProps) {
  const panel = useModalDialog<HTMLElement>(onClose)
  const { attached, isKnown, reload, pending, switchError, setVisible } = useAttachments(item, installed === true)
  const name = itemName(item)
  const summary = ru(item.summary)
  const description = ru(item.description_md)
  const requirements = requireBadges(item)
  const links = [...new Set([item.homepage, item.repo].flatMap((address) => address || []))]

  return (
    <Overlay>
      <Backdrop className="lib-panel-backdrop" onPress={onClose}>
        <section ref={panel} className="ui-dialog lib-panel" role="dialog" aria-modal="true" aria-label={name}>
          <header className="ui-dialog-header">
            <ItemIcon item={item} />
            <div className="lib-panel-title">
              <h2>
                {name}
                {item.vendor?.verified && <Verified title="Проверенный издатель" />}
              </h2>
              <small>
                {[
                  item.kind === 'mcp' ? 'MCP-сервер' : typeLabel(item),
                  categoryName(item.category),
                  popularityLabel(item),
                ]
                  .filter(Boolean)
                  .join(' · ')}
              </small>
            </div>
            <IconButton icon="close" label="Закрыть (Esc)" aria-label="Закрыть" onClick={onClose} />
          </header>
          <div className="ui-dialog-body lib-panel-body">
            <p>{summary}</p>
            {requirements.length > 0 && (
              <p className="lib-chips">
                {requirements.map(({ label, title }) => (
                  <span key={label} {...tip(title)}>
                    <Badge>{label}</Badge>
                  </span>
                ))}
              </p>
            )}
            {attached.length > 0 && (
              <Section title="Где подключено">
                <p className="lib-chips">
                  {attached.map((attachment) => (
                    <Place key={`${attachment.scope}:${attachment.workspaceId ?? ''}`} attachment={attachment} />
                  ))}
                </p>
              </Section>
            )}
            {item.install.via === 'skill-copy' && attached.some(({ skillState }) => skillState) && (
              <Section title="Доступ агентам">
                <SkillAccess attachments={attached} pending={pending} error={switchError} onSwitch={setVisible} />
              </Section>
            )}
            {item.install.via === 'plugin' && (
              <Section title="Совместимость агентов">
                <p>
                  Это плагин Claude Code, а не переносимая папка с SKILL.md. Поэтому отдельного переключателя Codex у
                  него нет.
                </p>
              </Section>
            )}
            {description && description !== summary && (
              <Section title="Описание">
                <p className="lib-description">{description}</p>
              </Section>
            )}
            <Section title="Доверие">
              <Lines lines={trustLines(item)} />
            </Section>
            <Section title="Что установится">
              <p>{viaLabel(item)}</p>
              <Lines lines={whatInstalls(item)} />
            </Section>
            {links.length > 0 && (
              <Section title="Ссылки">
                {links.map((address) => (
                  <Button key={address} kind="link" onClick={() => void yelto.openExternal(address)}>
                    {address}
                  </Button>
                ))}
              </Section>
            )}
          </div>
          <footer className="lib-panel-foot">
            <ItemExtras item={item} />
            <Origin item={item} />
            {item.availability === 'source-only' ? (
              <Hint>
                {item.promptText
                  ? 'Используйте текст в редакторе или скопируйте его.'
                  : 'Автоматическая установка этого формата пока недоступна. Откройте исходный репозиторий для инструкции.'}
              </Hint>
            ) : (
              <LibraryInstall
                item={item}
                installed={installed}
                attached={attached}
                isKnown={isKnown}
                degraded={degraded}
                onChanged={(kind, place) => {
                  // Removed from one place, it may still be installed in others.
                  void reload()
                  onChanged(kind, item, place)
                }}
              />
            )}
          </footer>
        </section>
      </Backdrop>
    </Overlay>
  )
}
