const IDENTIFIER = /^[a-z_][a-z0-9_]*$/;

export function sqlStringLiteral(text: string): string {
  return `'${text.replaceAll("'", "''")}'`;
}

/** Names of tables and aliases stand in the text itself, so they have to be plain. */
export function sqlIdentifier(name: string): string {
  if (!IDENTIFIER.test(name)) throw new Error('Invalid business SQL identifier');
  return name;
}
