import { useEffect, useState } from 'react';
import { account } from '../account.ts';
import type { KeptText } from './draft-keeper.ts';

/** The stored texts of a screen's forms; undefined until they are read. */
export function useKeptTexts<Name extends string>(
  shopId: string,
  forms: Readonly<Record<Name, string>>,
): Readonly<Record<Name, KeptText>> | undefined {
  const [kept, setKept] = useState<Readonly<Record<Name, KeptText>>>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a screen keeps the same forms.
  useEffect(() => {
    const names = Object.keys(forms) as Name[];
    void Promise.all(names.map(async (name) => [name, await readKept(shopId, forms[name])])).then((texts) =>
      setKept(Object.fromEntries(texts)),
    );
  }, [shopId]);
  return kept;
}

async function readKept(shopId: string, form: string): Promise<KeptText> {
  return {
    // The screen opens without the draft if it can't be read.
    text: await account.readDraft(shopId, form).catch(() => ''),
    write: (text, isContinued) => account.keepDraft(shopId, form, text, isContinued),
  };
}
