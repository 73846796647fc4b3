import type { ProfilesSnapshot } from '#bridge'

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
          <label
            key={id}
            className="profiles-category"
            data-empty={!there || undefined}
            title={there ? undefined : 'В выбранном профиле этих данных нет'}
          >
            <input type="checkbox" checked={chosen.has(id)} disabled={!there} onChange={() => onToggle(id)} />
            <span>
              {label}
              {sensitive && <span className="profiles-sensitive"> · личное</span>}
              <small>{hint}</small>
            </span>
          </label>
        )
      })}
    </div>
  )
}
