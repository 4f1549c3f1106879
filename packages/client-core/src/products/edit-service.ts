import { bridgeFailureMessage } from '@marwinto/shared/bridge';
import type { OfflineWriteOperation, OfflineWritePermit, OfflineWritePolicy } from '../database/index.ts';
import { createLogger } from '../diagnostics/index.ts';
import { type BatchUpdateStatusPayload, handleBatchUpdateProductStatus } from './batch-status.ts';
import {
  type ProductCommandContext,
  ProductCommandRefusal,
  type ProductCommandResult,
  type ProductCommandServices,
  type ProductCommandSuccess,
} from './commands.ts';
import { type CreateProductPayload, handleCreateProduct } from './create.ts';
import {
  type BatchDeleteProductPayload,
  type DeleteProductPayload,
  handleBatchDeleteProduct,
  handleDeleteProduct,
} from './delete.ts';
import {
  handleRenameProductCode,
  handleUpdateProduct,
  type RenameProductCodePayload,
  type UpdateProductPayload,
} from './update.ts';

interface ProductCommandPayloads {
  readonly CREATE_PRODUCT: CreateProductPayload;
  readonly UPDATE_PRODUCT: UpdateProductPayload;
  readonly RENAME_PRODUCT_CODE: RenameProductCodePayload;
  readonly DELETE_PRODUCT: DeleteProductPayload;
  readonly BATCH_DELETE_PRODUCT: BatchDeleteProductPayload;
  readonly BATCH_UPDATE_STATUS: BatchUpdateStatusPayload;
}

type ProductCommandType = keyof ProductCommandPayloads;

export type ProductCommand = {
  readonly [Type in ProductCommandType]: {
    readonly type: Type;
    readonly context: ProductCommandContext;
    readonly payload: ProductCommandPayloads[Type];
  };
}[ProductCommandType];

export interface ProductEditCommandServiceDependencies extends ProductCommandServices {
  readonly offlineWrites: OfflineWritePolicy;
}

const OFFLINE_OPERATIONS: Readonly<Record<ProductCommandType, OfflineWriteOperation>> = {
  CREATE_PRODUCT: 'product.create',
  UPDATE_PRODUCT: 'product.update',
  RENAME_PRODUCT_CODE: 'product.update',
  DELETE_PRODUCT: 'product.delete',
  BATCH_DELETE_PRODUCT: 'product.delete',
  BATCH_UPDATE_STATUS: 'product.update',
};

const log = createLogger('ProductEditCommandService');

/** Carries out the users' commands on products. */
export class ProductEditCommandService {
  private readonly dependencies: ProductEditCommandServiceDependencies;

  constructor(dependencies: ProductEditCommandServiceDependencies) {
    this.dependencies = dependencies;
  }

  /** Returns the reason of a failed command. Throws only where nothing may be written now, such as without connection. */
  async execute(command: ProductCommand): Promise<ProductCommandResult> {
    const operation = OFFLINE_OPERATIONS[command.type];
    if (!operation) return failure('UNKNOWN_COMMAND', `Unknown command type: ${command.type}`);
    const permit = await this.dependencies.offlineWrites.assertOfflineWriteAllowed(operation);
    try {
      return await this.dispatch(command, permit);
    } catch (error) {
      if (error instanceof ProductCommandRefusal) return { success: false, error: error.error };
      log.error('Command execution failed', { type: command.type, error });
      const message = error instanceof Error ? error.message : String(error);
      return failure('EXECUTION_FAILED', message, bridgeFailureMessage(error));
    }
  }

  private dispatch(
    { type, context, payload }: ProductCommand,
    permit: OfflineWritePermit,
  ): Promise<ProductCommandSuccess> {
    const services = this.dependencies;
    switch (type) {
      case 'CREATE_PRODUCT':
        return handleCreateProduct(services, permit, context, payload);
      case 'UPDATE_PRODUCT':
        return handleUpdateProduct(services, permit, context, payload);
      case 'RENAME_PRODUCT_CODE':
        return handleRenameProductCode(services, permit, context, payload);
      case 'DELETE_PRODUCT':
        return handleDeleteProduct(services, permit, context, payload);
      case 'BATCH_DELETE_PRODUCT':
        return handleBatchDeleteProduct(services, permit, context, payload);
      case 'BATCH_UPDATE_STATUS':
        return handleBatchUpdateProductStatus(services, permit, context, payload);
    }
  }
}

function failure(code: string, message: string, userMessage?: string): ProductCommandResult {
  return { success: false, error: { code, message, userMessage } };
}
