import { Button, Toggle } from '#pages/kit/ui'
import type { DesignNote } from '#shared/browser'
import { pickLabel } from '../agents/pick-words.ts'

interface NoteItemProps {
  note: DesignNote
  chosen: boolean
  busy: boolean
  onChoose(chosen: boolean): void
  onShow(): void
  onCompare(): void
  onResolve(): void
  onRemove(): void
}

export function NoteItem({ note, chosen, busy, onChoose, onShow, onCompare, onResolve, onRemove }: NoteItemProps) {
  const { id, role, name, selector, text, source, component, stale, resolvedAt } = note
  const actions: [string, () => void][] = [
    ['Снимки до / после', onShow],
    ['Снять «после» на этой странице', onCompare],
    [resolvedAt ? 'Открыть снова' : 'Закрыть замечание', onResolve],
    ['Удалить', onRemove],
  ]
  const marks = [
    pickLabel({ id, role, name, selector, tag: '', text: '' }),
    stale && 'версия изменилась',
    resolvedAt && 'закрыто',
  ]
  const origin = [source ? `${source.path}:${source.line}` : 'Исходный файл не сопоставлен', component]
  return (
    <li className="tool-card design-note">
      <Toggle
        checked={chosen}
        disabled={resolvedAt !== undefined}
        onChange={onChoose}
        label={marks.filter(Boolean).join(' · ')}
      />
      <p>{text}</p>
      <small>{origin.filter(Boolean).join(' · ')}</small>
      <div className="design-actions">
        {actions.map(([label, run]) => (
          <Button key={label} size="small" disabled={busy} onClick={run}>
            {label}
          </Button>
        ))}
      </div>
    </li>
  )
}
