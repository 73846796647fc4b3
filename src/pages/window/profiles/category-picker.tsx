import { Toggle } from '#pages/kit/ui'
import type { ProfilesSnapshot } from '#shared/window/profiles'

interface Props {
  categories: ProfilesSnapshot['categories']
  /** ids of those that the source has data for */
  available: readonly string[]
  chosen: ReadonlySet<string>
  onToggle(id: string): void
}

export function CategoryPicker({ categories, available, chosen, onToggle }: Props) {
  return (
    <div className="profiles-categories">
      {categories.map(({ id, label, hint, sensitive }) => {
        const there = available.includes(id)
        return (
          <Toggle
            key={id}
            label={label}
            aside={sensitive && <span className="profiles-sensitive"> · личное</span>}
            hintText={hint}
            tooltip={there ? undefined : 'В выбранном профиле этих данных нет'}
            checked={chosen.has(id)}
            disabled={!there}
            onChange={() => onToggle(id)}
          />
        )
      })}
    </div>
  )
}
