/** Keeps one text, encrypted. */
export interface CredentialStore {
  read(): string | undefined;
  write(text: string): void;
  clear(): void;
}
