/** What a user without the right reads where several screens or commands refuse him the same thing. */
export const MAY_NOT = {
  collectDebts: '当前账号无权开具收款单',
  topUp: '当前账号无权客户充值',
  voidReceipts: '当前账号无权作废收款单',
  takeReturns: '当前账号无权开具销售退换货单',
  readSales: '当前账号无权查询销售单',
  readStockMovements: '当前账号无权查看库存流水',
  readMoneyReport: '无权查看资金报表',
  readProducts: '无权查看商品',
  readProductDocuments: '无权查看商品单据',
  readPurchasePrices: '当前账号无权查看进货价',
  createProducts: '无权新建商品',
  changePricing: '当前账号无权修改门店售价设置',
} as const;
