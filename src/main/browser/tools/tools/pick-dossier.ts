import { type PickRecord, readableUrl } from '#shared/browser'

const pairs = (values: Readonly<Record<string, string>>, between: string) =>
  Object.entries(values)
    .map(([name, value]) => `${name}${between}${value}`)
    .join('; ')

/** All that is known of an element that the human has pointed at; what the page didn't tell is left out. */
export function renderPickDossier(pick: PickRecord): string {
  const { x, y, width, height } = pick.rect
  const rows: [label: string, value: string | undefined][] = [
    ['Элемент', `${pick.id} <${pick.tag}> ${pick.role}`.trim()],
    ['Имя', pick.name],
    ['Текст', pick.text === pick.name ? '' : pick.text],
    ['Значение', pick.value],
    ['Страница', [pick.title, readableUrl(pick.url)].filter(Boolean).join(' — ')],
    ['Компонент', pick.component],
    ['Исходник по словам страницы', pick.source],
    ['Селектор', pick.selector],
    ['Внутри', pick.ancestors.join(' < ')],
    ['Атрибуты', pairs(pick.attrs, '=')],
    ['Место', `${x}, ${y}, ${width}×${height}`],
    ['Стили', pairs(pick.styles ?? {}, ': ')],
    ['Разметка', pick.html],
  ]
  return rows.flatMap(([label, value]) => (value ? [`${label}: ${value}`] : [])).join('\n')
}
