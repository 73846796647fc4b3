const PLACEHOLDER = /\{\{\s*([A-Za-z_]\w*)\s*\}\}/g

export const hasPlaceholders = (body: string): boolean => body.search(PLACEHOLDER) >= 0

/** A placeholder without a value stays as written, so that the user sees what is missing. */
export const renderTemplate = (body: string, vars: Readonly<Record<string, string | undefined>>): string =>
  body.replace(PLACEHOLDER, (written, name: string) => (Object.hasOwn(vars, name) ? vars[name] : undefined) ?? written)
