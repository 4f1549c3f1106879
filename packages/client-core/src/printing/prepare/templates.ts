import { type Database, eq } from '@marwinto/object-store';
import { type PrintTemplateContent, templateContentSchema } from '@marwinto/shared/server-api';
import type { PrintTemplateType } from '@marwinto/shared/vocabulary';
import { PrintTemplate } from '../../database/index.ts';

/** The tenant's own template for the paper of the fallback. One that can't be read must not keep a ticket back. */
export function loadSyncedPrintTemplateContent(
  database: Database,
  tenantId: string,
  templateType: PrintTemplateType,
  fallback: PrintTemplateContent,
): PrintTemplateContent {
  const template = database
    .collection(PrintTemplate)
    .query(
      eq('tenant_id', tenantId),
      eq('template_type', templateType),
      eq('paper_size', fallback.paperSize),
      eq('is_deleted', false),
      eq('is_default', true),
    )
    .firstRow();
  return (template && parseContent(template.content)) ?? fallback;
}

function parseContent(json: string): PrintTemplateContent | undefined {
  try {
    return templateContentSchema.safeParse(JSON.parse(json)).data;
  } catch {
    return undefined;
  }
}
