/** Where the limits cross, the lower one holds. */
export const clamp = (value: number, least: number, most: number): number => Math.max(least, Math.min(value, most))

/** As in times and dates: "07". */
export const twoDigits = (value: number): string => String(value).padStart(2, '0')
