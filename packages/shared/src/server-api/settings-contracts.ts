/*
 * Ties the settings schemas to two endpoints: a query that may name one section or none, and a
 * command that changes the section named in its input and answers with that section's value.
 */
import { defineV2Command, defineV2Query } from './envelopes.ts';
import {
  settingsGetInputSchema,
  settingsGetOutputSchema,
  settingsPatchInputSchema,
  settingsPatchOutputSchema,
} from './settings-sections.ts';

export const settingsGetContract = defineV2Query({
  name: 'settings.get',
  auth: 'user',
  shopScoped: false,
  permission: null,
  input: settingsGetInputSchema,
  output: settingsGetOutputSchema,
});

export const settingsPatchContract = defineV2Command({
  name: 'settings.patch',
  auth: 'user',
  shopScoped: true,
  permission: null,
  idempotency: 'optional',
  transactional: true,
  input: settingsPatchInputSchema,
  output: settingsPatchOutputSchema,
});
