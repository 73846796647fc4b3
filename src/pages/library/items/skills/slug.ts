/** The name of a skill's folder. */
const SLUG_RE = /^[a-z0-9-]{2,48}$/

/** What is wrong with a name that is being typed; an empty one is only not there yet. */
export function slugFault(slug: string): string {
  if (slug === '') return ''
  if (!SLUG_RE.test(slug)) return 'Только строчные латинские буквы, цифры и дефис — от 2 до 48 символов.'
  return /^-|-$/.test(slug) ? 'Дефис не может быть первым или последним символом.' : ''
}
